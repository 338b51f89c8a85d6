// The fonts: those that the font service has installed on the devices, and the files in the printer's own folder,
// which print jobs and the remote-file functions change.
#pragma once

#include "print_server/archive.h"
#include "print_server/ft.h"
#include "print_server/jobm.h"
#include "tables/font.h"

namespace tanvoro {

class Fonts {
public:
    /// The folder "fonts/" that PostScript programs know is in the file tree.
    Fonts(Server &server, Files &files, Jobs &jobs);

    // For tests.

    /// The contents of all fonts by "DEVICE/FORMAT/LANGUAGE/NAME", in the numbers of the interface. The printer's
    /// own are PostScript fonts of device 0.
    ArchiveContent all() const;

private:
    void put(const std::string &key, const std::string &content);
    void remove(const std::string &key);
    void run(const std::string &program);
    void restore(const ArchiveContent &fonts);
    void list(Call &call) const;

    void serve(const char *name, std::function<void(Call &)> procedure);

    Server &server_;
    Files &files_;
    ArchiveContent installed_; // all but the printer's own
};

} // namespace tanvoro
