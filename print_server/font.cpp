/*
 * Keeps fonts in two stores under one form of key. Keys that begin with the printer's own kind
 * live as files in its folder, the others in a map; put() and remove() pick the store, and all()
 * joins both into one copy for listing, backup and restore. Fonts come in through the font service
 * or through printed jobs, whose data run() examines for programs that store or delete a font.
 */
#include "print_server/font.h"

#include <algorithm>
#include <cstdio>

namespace tanvoro {

namespace {

constexpr std::string_view first_line = "print server fonts\n";
constexpr char own_folder[] = "/not-scsi0/adobe/fonts/";
constexpr std::string_view own_kind = "0/1/1/"; // PostScript on device 0

std::string after_slash(const std::string &name) {
    // Without a slash rfind() gives npos, and adding 1 wraps it to 0, so the whole name is kept.
    return name.substr(name.rfind('/') + 1);
}

std::string key_of(const Call &call, const std::string &name) {
    std::string key;
    // Device 0, format 1 and pdl 1 with "Courier" give "0/1/1/Courier", which is a key of the
    // printer's own folder.
    for (const char *part : {"device_index", "font_format", "pdl"})
        key.append(std::to_string(call.number(part))).append("/");
    return key + name;
}

/// Reads the PostScript string at the start of the text and leaves what is behind it. Empty when there is none.
std::string take_string(std::string_view &text) {
    std::string string;
    size_t i = 1;
    // The opening parenthesis makes the depth 1, and inner pairs belong to the string: "(a(b)c) x"
    // gives "a(b)c" and leaves " x".
    for (int depth = text.starts_with('('); depth > 0 && i < text.size(); ++i) {
        if (text[i] == '\\' && i + 1 < text.size()) {
            // Up to three octal digits make one character: "\101" is the letter A. A parenthesis
            // behind a backslash is plain text and does not touch the depth.
            const size_t digits = std::min(text.find_first_not_of("01234567", i + 1), i + 4) - i - 1;
            string += digits ? static_cast<char>(std::stoi(std::string(text.substr(i + 1, digits)), nullptr, 8))
                             : text[i + 1];
            i += std::max<size_t>(digits, 1);
            continue;
        }
        depth += (text[i] == '(') - (text[i] == ')');
        if (depth > 0) string += text[i];
    }
    // With an empty text i is still 1, which would be beyond its end.
    text.remove_prefix(std::min(i, text.size()));
    return string;
}

} // namespace

Fonts::Fonts(Server &server, Files &files, Jobs &jobs) : server_(server), files_(files) {
    // Has to be there before the fonts are asked for, as all() lists this folder and listing a
    // missing one is refused.
    files.make_folder(own_folder);
    jobs.listen([this, &jobs](JobNews news, const JobPointer &job) {
        if (news == JobNews::Printed) run(jobs.data(job->id));
    });

    serve("FONT_openSession", [this](Call &call) { // with a place for archives that travel
        files_.make_folder("/harddisk0/tmp/TRPCFONTARCH/" + std::to_string(call.new_session()));
    });
    serve("FONT_download", [this](Call &call) {
        const std::string file = call.text("filename");
        put(key_of(call, after_slash(file)), files_.content(file).text());
    });
    serve("FONT_delete", [this](Call &call) { remove(key_of(call, call.text("font_name"))); });
    for (const char *name : {"FONT_getFontList", "FONT_getFontListEx"})
        serve(name, [this](Call &call) { list(call); });
    serve("FONT_backup", [this](Call &call) { files_.put(call.text("path"), pack(first_line, all())); });
    // The archive is read before restore() begins, so a missing file is refused while the old
    // fonts are still in place.
    serve("FONT_restore",
          [this](Call &call) { restore(unpack(first_line, files_.content(call.text("path")).text())); });
}

void Fonts::serve(const char *name, std::function<void(Call &)> procedure) {
    server_.serve(name, [procedure = std::move(procedure)](Call &call) {
        procedure(call);
        return TANVORO_RESULT_OK;
    });
}

ArchiveContent Fonts::all() const {
    const auto lock = server_.lock();
    ArchiveContent fonts = installed_;
    for (const std::string &name : files_.list(own_folder))
        fonts[std::string(own_kind) + name] = files_.content(own_folder + name).text();
    return fonts;
}

void Fonts::put(const std::string &key, const std::string &content) {
    if (key.starts_with(own_kind))
        files_.put(own_folder + after_slash(key), content);
    else
        installed_[key] = content;
}

void Fonts::remove(const std::string &key) {
    // Looks in both stores at once, so that an unknown font is refused in the same way for either.
    if (!all().contains(key)) throw Refusal{TANVORO_RESULT_ITEM_NOT_FOUND};
    if (key.starts_with(own_kind))
        files_.remove(own_folder + after_slash(key));
    else
        installed_.erase(key);
}

void Fonts::restore(const ArchiveContent &fonts) {
    // all() gives a copy, so removing fonts does not disturb the loop.
    for (const auto &[key, content] : all()) remove(key);
    for (const auto &[key, content] : fonts) put(key, content);
}

/// Does what the PostScript programs do that store and delete fonts: "/fd (fonts/NAME) (w) file def ... loop
/// CONTENT" and "(fonts/NAME) deletefile". All others print pages, which are of no interest here.
void Fonts::run(const std::string &program) {
    constexpr std::string_view stores = "/fd ", folder = "fonts/", end_of_program = "} bind loop ";
    std::string_view text = program;
    const bool storing = text.starts_with(stores);
    if (storing) text.remove_prefix(stores.size());
    const std::string name = take_string(text);
    if (!name.starts_with(folder)) return;
    const std::string key = std::string(own_kind) + name.substr(folder.size());
    if (storing) {
        // The content starts right behind the loop: "/fd (fonts/Foo) (w) ... } bind loop DATA"
        // stores "DATA" as "0/1/1/Foo". If the loop's end is not found, nothing is stored.
        const size_t end = text.find(end_of_program);
        if (end != std::string_view::npos) put(key, std::string(text.substr(end + end_of_program.size())));
    } else if (text.starts_with(" deletefile") && all().contains(key)) {
        // The font is known to exist here; for an unknown one remove() would throw out of the
        // job's listener.
        remove(key);
    }
}

void Fonts::list(Call &call) const {
    const auto wants = [&](const char *mask, int32_t kind) {
        const int64_t wanted = call.number(mask);
        // A mask of 0 sets no limit; otherwise one common bit is enough.
        return wanted == 0 || (wanted & kind);
    };
    std::vector<TanvoroFontType> fonts;
    std::vector<std::string> names;
    for (const auto &[key, content] : all()) {
        int32_t device = 0, format = 0, pdl = 0;
        std::sscanf(key.c_str(), "%d/%d/%d/", &device, &format, &pdl);
        if (device != call.number("device_index") || !wants("font_format_mask", format) || !wants("pdl_mask", pdl))
            continue;
        names.push_back(after_slash(key));
        fonts.push_back({.int_1 = format, .int_2 = pdl, .int_3 = static_cast<int32_t>(content.size())});
    }
    std::vector<const TanvoroFontType *> records;
    // Pointers are taken only now that both vectors are complete: while they grow, names and
    // records can move.
    for (size_t i = 0; i < fonts.size(); ++i) {
        fonts[i].str_1 = names[i].data();
        records.push_back(&fonts[i]);
    }
    call.set("fontlist", records);
    if (std::string_view(call.procedure()->name) == "FONT_getFontListEx")
        call.set("CMAPlist", std::vector<std::string>(fonts.size(), "StandardEncoding"));
}

} // namespace tanvoro
