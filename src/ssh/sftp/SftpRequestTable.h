// The requests of one session that await their answers. It numbers them, and gives each the answer
// with its id out of the channel's bytes, in whatever order and cutting those come.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

class SftpRequestTable;

// The claim on one answer. Who lets go of it abandons the request, and its answer is dropped.
// It must not outlive the table.
class SftpRequest {
public:
    SftpRequest() = default;
    SftpRequest(SftpRequest&& other) noexcept { *this = std::move(other); }
    SftpRequest& operator=(SftpRequest&& other) noexcept;
    ~SftpRequest();

    bool IsSent() const { return table_ != nullptr; }
    bool IsAnswered() const;
    std::uint32_t Id() const;
    // From its type on. The bytes stay where they are as long as the claim lasts.
    std::string_view Answer() const;

private:
    friend class SftpRequestTable;
    SftpRequestTable* table_ = nullptr;
    std::size_t slot_ = 0;
};

class SftpRequestTable {
public:
    static constexpr std::uint32_t kLargestPacket = 16 * 1024 * 1024;

    // For a new session: ids start again, and no open request will be answered.
    void Restart();
    // The first packet of a session has no id, and its answer none either.
    SftpRequest Add(bool hasId);
    // False for a packet that is too long, or too short for an id: the stream is lost then.
    [[nodiscard]] bool Receive(std::string_view bytes);
    // The id of an answer that nobody has asked for, once.
    std::optional<std::uint32_t> TakeStrayId();
    bool HasStrayId() const { return strayId_.has_value(); }

private:
    friend class SftpRequest;
    static constexpr std::size_t kHeadSize = 9;  // length, type and id
    static constexpr std::size_t kNowhere = SIZE_MAX;

    enum class State : std::uint8_t { Free, Awaited, Answered, Lost };
    // Slots are used again, with their buffers.
    struct Slot {
        State state = State::Free;
        std::uint32_t id = 0;
        std::vector<char> answer;
    };

    void StartPacket();
    void Release(std::size_t slot);

    std::vector<Slot> slots_;
    std::vector<std::size_t> freeSlots_;
    std::uint64_t lastId_ = 0;
    std::optional<std::uint32_t> strayId_;
    std::string head_;
    std::size_t missing_ = 0;  // of the packet at hand, once its head is whole
    std::size_t target_ = kNowhere;
};
