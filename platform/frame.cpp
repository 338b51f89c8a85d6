#include "platform/frame.h"

#include <algorithm>

namespace tanvoro {

namespace {

/// A large body gets room for this much at first, and later for as much again as has arrived.
constexpr size_t first_room = 320 * 1024;

} // namespace

FrameStart::FrameStart(FrameType type, uint32_t id, int32_t value, uint8_t flags) noexcept {
    header_.type = type;
    header_.id = id;
    header_.value = value;
    header_.flags = flags;
}

FrameStart &FrameStart::append(const void *bytes, size_t size) noexcept {
    size = std::min(size, bytes_.size() - size_);
    std::memcpy(bytes_.data() + size_, bytes, size);
    size_ += size;
    return *this;
}

FrameStart &FrameStart::put_text(std::string_view text) noexcept {
    uint8_t size = static_cast<uint8_t>(std::min<size_t>(text.size(), 255));
    return put(size).append(text.data(), size);
}

std::span<const uint8_t> FrameStart::bytes(size_t body) noexcept {
    header_.body = static_cast<uint32_t>(body);
    header_.head = static_cast<uint16_t>(size_ - sizeof header_);
    std::memcpy(bytes_.data(), &header_, sizeof header_);
    return {bytes_.data(), size_};
}

void Frame::take_body(Buffer &target) {
    if (owned) {
        target = std::move(*owned);
        return;
    }
    target.clear();
    uint8_t *place = target.extend(body.size() + 1);
    if (!body.empty()) std::memcpy(place, body.data(), body.size());
    place[body.size()] = 0;
    target.truncate(body.size());
}

std::span<uint8_t> FrameReader::room() {
    if (landed_ != 0) return landing_.room.subspan(landed_, body_size_ - body_.size() - landed_);
    if (large_) {
        size_t arrived = body_.size();
        room_ = std::min(body_size_ - arrived, std::max(first_room, arrived));
        // One byte more, so that the NUL behind the last piece needs no larger block.
        body_.extend(room_ + 1);
        body_.truncate(arrived);
        return {body_.data() + arrived, room_};
    }
    if (!buffer_) buffer_.reset(new uint8_t[capacity]);
    if (begin_ != 0) {
        std::memmove(buffer_.get(), buffer_.get() + begin_, end_ - begin_);
        end_ -= begin_;
        begin_ = 0;
    }
    return {buffer_.get() + end_, capacity - end_};
}

void FrameReader::received(size_t size) noexcept {
    if (landed_ != 0)
        landed_ += size;
    else if (large_)
        body_.extend(size); // room() has made the place
    else
        end_ += size;
}

FrameReader::Next FrameReader::next(Frame &frame) {
    if (large_) return finish_large(frame);
    size_t available = end_ - begin_;
    if (available < sizeof frame.header) return Next::Incomplete;
    const uint8_t *start = buffer_.get() + begin_;
    FrameHeader &header = frame.header;
    std::memcpy(&header, start, sizeof header);
    if (header.type < FrameType::Hello || header.type > FrameType::Moved || header.head > frame_head_max ||
        header.body > frame_body_max)
        return Next::Broken;
    size_t body_start = sizeof header + header.head;
    if (available < body_start) return Next::Incomplete;
    frame.head = {start + sizeof header, header.head};
    if (available - body_start >= header.body) {
        frame.body = {start + body_start, header.body};
        frame.owned = nullptr;
        frame.landed = 0;
        begin_ += body_start + header.body;
        return Next::Frame;
    }
    if (body_start + header.body <= capacity) return Next::Incomplete;

    large_ = true;
    body_size_ = header.body;
    body_.clear();
    size_t arrived = available - body_start;
    const bool lands = header.type == FrameType::Reply && header.id == landing_.id && landing_.id != 0 &&
                       arrived > landing_.before && body_size_ - landing_.before <= landing_.room.size();
    if (lands) {
        landed_ = arrived - landing_.before;
        std::memcpy(landing_.room.data(), start + body_start + landing_.before, landed_);
        body_.append(start + body_start, landing_.before);
        end_ -= arrived;
    } else if (arrived != 0) {
        body_.extend(std::min(body_size_, std::max(first_room, arrived)) + 1);
        body_.truncate(0);
        body_.append(start + body_start, arrived);
        end_ -= arrived;
    }
    return Next::Incomplete;
}

void FrameReader::take_off() {
    landing_.id = 0;
    if (landed_ == 0) return;
    const std::span<const uint8_t> landed = landing_.room.first(std::exchange(landed_, 0));
    body_.append(landed.data(), landed.size());
}

FrameReader::Next FrameReader::finish_large(Frame &frame) {
    if (body_.size() + landed_ < body_size_) return Next::Incomplete;
    const size_t size = body_.size();
    *body_.extend(1) = 0;
    body_.truncate(size);
    const uint8_t *start = buffer_.get() + begin_;
    std::memcpy(&frame.header, start, sizeof frame.header);
    frame.head = {start + sizeof frame.header, frame.header.head};
    frame.body = body_.bytes();
    frame.owned = &body_;
    frame.landed = std::exchange(landed_, 0);
    begin_ = end_ = 0; // nothing follows the head; its bytes stay in place until the next room()
    large_ = false;
    return Next::Frame;
}

} // namespace tanvoro
