// PostScript fonts as they lie in files: whether a file holds a whole font, what it is called, and in which form
// each part of it can travel in a print job.
#pragma once

#include "platform/files.h"
#include <tanvoro/common.h>

#include <string_view>

namespace tanvoro {

/// A stretch of a font file.
struct FontPart {
    int64_t begin;
    int64_t end;
    bool binary; // it travels as hexadecimal digits, else as text
};

struct PostScriptFont {
    enum class Kind {
        Segmented, // Type 1 in segments of text and bytes, as PFB files have it: no interpreter reads it as it is
        Type3,     // in text form
        Other,     // whatever else a PostScript interpreter reads
    };
    Kind kind = Kind::Other;
    std::string name = {};            // that a file of the printer's can bear; empty when there is none
    std::vector<FontPart> parts = {}; // of a segmented font
};

/// Reads a font file from its start to its end. TANVORO_RESULT_BAD_PARAM: it is damaged or lacks its end, so that
/// no interpreter could use it. A segmented font may lack the mark behind its last segment.
TanvoroResult read_font(const LocalFile &file, PostScriptFont &font);

/// Whether a file in the printer's folder of fonts can have this name: it names nothing outside, nor the folder
/// itself.
bool can_name_font(std::string_view name) noexcept;

/// The text as a PostScript string, which it cannot leave.
std::string postscript_string(std::string_view text);

/// Bytes of a binary part as lines of 64 hexadecimal digits.
std::string hexadecimal(std::string_view bytes);

} // namespace tanvoro
