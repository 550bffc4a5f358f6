#include "ssh/sftp/SftpRequestTable.h"

#include <algorithm>
#include <utility>

#include "ssh/SshWire.h"
#include "ssh/sftp/SftpProtocol.h"

SftpRequest& SftpRequest::operator=(SftpRequest&& other) noexcept {
    if (this != &other) {
        if (table_ != nullptr) {
            table_->Release(slot_);
        }
        table_ = std::exchange(other.table_, nullptr);
        slot_ = other.slot_;
    }
    return *this;
}

SftpRequest::~SftpRequest() {
    if (table_ != nullptr) {
        table_->Release(slot_);
    }
}

bool SftpRequest::IsAnswered() const {
    return IsSent() && table_->slots_[slot_].state == SftpRequestTable::State::Answered;
}

std::uint32_t SftpRequest::Id() const {
    return table_->slots_[slot_].id;
}

std::string_view SftpRequest::Answer() const {
    const std::vector<char>& answer = table_->slots_[slot_].answer;
    return {answer.data(), answer.size()};
}

void SftpRequestTable::Restart() {
    for (Slot& slot : slots_) {
        slot.state = slot.state == State::Awaited ? State::Lost : slot.state;
    }
    lastId_ = missing_ = 0;
    strayId_.reset();
    head_.clear();
    target_ = kNowhere;
}

SftpRequest SftpRequestTable::Add(bool hasId) {
    if (freeSlots_.empty()) {
        freeSlots_.reserve(slots_.size() + 1);  // so that a release cannot fail
        slots_.emplace_back();
        freeSlots_.push_back(slots_.size() - 1);
    }
    SftpRequest request;
    request.table_ = this;
    request.slot_ = freeSlots_.back();
    freeSlots_.pop_back();
    Slot& slot = slots_[request.slot_];
    slot.state = State::Awaited;
    slot.id = hasId ? static_cast<std::uint32_t>(++lastId_) : 0;
    return request;
}

void SftpRequestTable::Release(std::size_t index) {
    constexpr std::size_t kLargestKept = 256 * 1024;
    Slot& slot = slots_[index];
    slot.state = State::Free;
    slot.answer.clear();
    if (slot.answer.capacity() > kLargestKept) {
        slot.answer.shrink_to_fit();
    }
    freeSlots_.push_back(index);
    if (target_ == index) {
        target_ = kNowhere;
    }
}

std::optional<std::uint32_t> SftpRequestTable::TakeStrayId() {
    return std::exchange(strayId_, std::nullopt);
}

void SftpRequestTable::StartPacket() {
    ByteReader reader(head_);
    const std::uint32_t length = reader.U32();
    const std::string_view start = reader.Rest();
    const bool isVersion = reader.U8() == sftp_message::kVersion;
    const std::uint32_t id = isVersion ? 0 : reader.U32();
    missing_ = length - start.size();
    const auto found = std::ranges::find_if(
        slots_, [&](const Slot& slot) { return slot.id == id && slot.state == State::Awaited; });
    if (found == slots_.end()) {
        target_ = kNowhere;
        if (id > lastId_ || (id == 0 && lastId_ <= UINT32_MAX)) {
            strayId_ = id;
        }
        return;
    }
    target_ = static_cast<std::size_t>(found - slots_.begin());
    constexpr std::size_t kTrustedLength = 132 * 1024;  // above it, the bytes must come first
    found->answer.reserve(std::min<std::size_t>(length, kTrustedLength));
    found->answer.assign(start.begin(), start.end());
}

bool SftpRequestTable::Receive(std::string_view bytes) {
    while (!bytes.empty()) {
        if (head_.size() < kHeadSize) {
            const std::string_view part = bytes.substr(0, kHeadSize - head_.size());
            head_ += part;
            bytes.remove_prefix(part.size());
            const std::uint32_t length = ByteReader(head_).U32();
            if (head_.size() >= 4 && (length < kHeadSize - 4 || length > kLargestPacket)) {
                return false;
            }
            if (head_.size() < kHeadSize) {
                break;
            }
            StartPacket();
        }
        const std::string_view part = bytes.substr(0, missing_);
        bytes.remove_prefix(part.size());
        missing_ -= part.size();
        if (target_ != kNowhere) {
            Slot& slot = slots_[target_];
            slot.answer.insert(slot.answer.end(), part.begin(), part.end());
            slot.state = missing_ == 0 ? State::Answered : State::Awaited;
        }
        if (missing_ == 0) {
            head_.clear();
        }
    }
    return true;
}
