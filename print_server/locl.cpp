#include "print_server/locl.h"

#include "platform/string_table.h"

#include <iconv.h>

namespace tanvoro {

namespace {

constexpr char default_locale[] = "en_US";
constexpr char utf8[] = "UTF8";

/// Encodings by their names here and in the system's library.
constexpr std::pair<const char *, const char *> encodings[] = {
    {utf8, "UTF-8"}, {"ISO8859_1", "ISO-8859-1"}, {"SJIS", "SJIS"}, {"GBK", "GBK"}};

const char *system_name(const std::string &encoding) {
    for (const auto &[name, system_name] : encodings)
        if (encoding == name) return system_name;
    throw Refusal{TANVORO_RESULT_LOCL_INVALID_ENCODING};
}

std::string known_encoding(const Call &call) {
    if (!call.has("encoding")) return utf8;
    system_name(call.text("encoding"));
    return call.text("encoding");
}

std::string convert(std::string text, const std::string &from, const std::string &to) {
    const iconv_t converter = ::iconv_open(system_name(to), system_name(from));
    if (converter == iconv_t(-1)) throw Refusal{TANVORO_RESULT_LOCL_UNSUPPORTED};
    std::string converted(4 * text.size(), '\0'); // no character takes more
    char *input = text.data(), *output = converted.data();
    size_t input_left = text.size(), output_left = converted.size();
    const size_t failed = ::iconv(converter, &input, &input_left, &output, &output_left);
    ::iconv_close(converter);
    if (failed == size_t(-1)) throw Refusal{TANVORO_RESULT_LOCL_PARMERR};
    converted.resize(converted.size() - output_left);
    return converted;
}

} // namespace

StringTables::StringTables(Server &server) : server_(server) {
    constexpr struct {
        const char *locale, *ready, *printing, *tray_empty, *empty;
    } texts[] = {{default_locale, "Ready", "Printing", "The tray is empty", "Empty"},
                 {"de_DE", "Bereit", "Druckt gerade", "Das Papierfach ist leer", "Leer"},
                 {"fr_FR", "Prêt", "Impression en cours", "Le bac est vide", "Vide"}};
    for (const auto &text : texts) {
        put(text.locale, "ready", text.ready);
        put(text.locale, "printing", text.printing);
        put(text.locale, "tray_empty", text.tray_empty);
        put_fallback(text.locale, "empty", text.empty);
    }
    serve_sessions();
    serve_strings();
    serve_encodings();
}

void StringTables::put(const std::string &locale, const std::string &key, const std::string &string) {
    const auto lock = server_.lock();
    tables_[locale].strings[key] = string;
}

void StringTables::put_fallback(const std::string &locale, const std::string &key, const std::string &string) {
    const auto lock = server_.lock();
    tables_[locale].fallbacks[key] = string;
}

// ---- Sessions

std::string StringTables::known_locale(const Call &call) const {
    if (!call.has("locale")) return default_locale;
    if (!tables_.contains(call.text("locale"))) throw Refusal{TANVORO_RESULT_LOCL_INVALID_LOCALE};
    return call.text("locale");
}

void StringTables::serve_sessions() {
    server_.serve("LOCL_openSession", [this](Call &call) {
        sessions_[call.new_session()] = {known_locale(call), known_encoding(call)};
        return TANVORO_RESULT_OK;
    });
    server_.serve("LOCL_closeSession", [this](Call &call) {
        sessions_.erase(static_cast<int32_t>(call.number("handle")));
        return TANVORO_RESULT_OK;
    });
    server_.serve("LOCL_setDefaultLocale", [this](Call &call) {
        session(call).locale = known_locale(call);
        return TANVORO_RESULT_OK;
    });
    server_.serve("LOCL_setDefaultEncoding", [this](Call &call) {
        session(call).encoding = known_encoding(call);
        return TANVORO_RESULT_OK;
    });
    server_.serve("LOCL_setFormat", [](Call &call) {
        return call.text("format") == "text" ? TANVORO_RESULT_OK : TANVORO_RESULT_LOCL_UNSUPPORTED;
    });
    const auto locales = [this](Call &call) {
        std::vector<std::string> names;
        for (const auto &[locale, table] : tables_) names.push_back(locale);
        call.set("locales", std::move(names));
        return TANVORO_RESULT_OK;
    };
    server_.serve("LOCL_getLocales", locales);
    server_.serve("LOCL_getServerLocales", locales);
    server_.serve("LOCL_getDefaultLocale", outputs("locale", default_locale));
}

// ---- Strings

std::optional<std::string> StringTables::find(const Session &session, const char *context,
                                              const std::string &key) const {
    const auto &[strings, fallbacks] = tables_.at(session.locale);
    if (const auto own = strings.find(context ? context + ('_' + key) : key); own != strings.end())
        return convert(own->second, utf8, session.encoding);
    if (const auto fallback = fallbacks.find(key); fallback != fallbacks.end())
        return convert(fallback->second, utf8, session.encoding);
    return {};
}

void StringTables::serve_strings() {
    const auto one = [this](Call &call, const char *context) {
        const auto string = find(session(call), context, call.text("key"));
        if (!string) return TANVORO_RESULT_LOCL_UNKNOWN_KEY;
        call.set("value", *string);
        return TANVORO_RESULT_OK;
    };
    server_.serve("LOCL_getString", [one](Call &call) { return one(call, nullptr); });
    server_.serve("LOCL_getStringWithContext", [one](Call &call) {
        const std::string context = call.text("context");
        return one(call, call.has("context") ? context.c_str() : nullptr);
    });

    const auto several = [this](Call &call, std::span<const char *const> contexts) {
        const auto keys = call.numbers<const char *>("keys");
        std::vector<std::optional<std::string>> strings(keys.size());
        for (size_t i = 0; i < keys.size(); ++i)
            if (keys[i]) strings[i] = find(session(call), contexts.empty() ? nullptr : contexts[i], keys[i]);
        call.set("values", std::move(strings));
        return TANVORO_RESULT_OK;
    };
    server_.serve("LOCL_getStrings", [several](Call &call) { return several(call, {}); });
    server_.serve("LOCL_getStringsWithContext",
                  [several](Call &call) { return several(call, call.numbers<const char *>("contexts")); });

    server_.serve("LOCL_getTree", [this](Call &call) {
        const Session &session = this->session(call);
        std::vector<std::string> keys, values;
        const auto add = [&](const std::string &key, const std::string &value) {
            keys.push_back(key);
            values.push_back(convert(value, utf8, session.encoding));
        };
        const Table &table = tables_.at(session.locale);
        for (const auto &[key, string] : table.strings) add(key, string);
        add(separator_key, separator_value);
        for (const auto &[key, string] : table.fallbacks) add(key, string);
        call.set("keys", std::move(keys));
        call.set("values", std::move(values));
        return TANVORO_RESULT_OK;
    });
}

// ---- Encodings

void StringTables::serve_encodings() {
    server_.serve("LOCL_getEncodings", [](Call &call) {
        std::vector<std::string> names;
        for (const auto &encoding : encodings) names.push_back(encoding.first);
        call.set("encodings", std::move(names));
        return TANVORO_RESULT_OK;
    });
    server_.serve("LOCL_getDefaultEncoding", outputs("encoding", utf8));
    server_.serve("LOCL_getDefaultEncodingEx", outputs("encoding", utf8));
    server_.serve("LOCL_decodeString", [](Call &call) {
        call.set("ouput_string",
                 convert(call.text("input_string"), call.text("input_encoding"), call.text("output_encoding")));
        return TANVORO_RESULT_OK;
    });
    server_.serve("LOCL_decodeStrings", [](Call &call) {
        std::vector<std::string> texts = call.texts("input_strings");
        for (std::string &text : texts)
            text = convert(std::move(text), call.text("input_encoding"), call.text("output_encoding"));
        call.set("output_strings", std::move(texts));
        return TANVORO_RESULT_OK;
    });
}

} // namespace tanvoro
