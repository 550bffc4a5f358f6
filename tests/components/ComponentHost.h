// A host in C++: one instance of a component, used through its exported functions alone.
//
//     ComponentHost writer(EXPORTS_OF(X12Writer));
//     writer.Set(QUORVELEDI_X12WRITER_OUTPUT_FILE, path);
//     EXPECT_EQ(writer.Do(QUORVELEDI_X12WRITER_DO_START_SEGMENT, {"BEG"}), 0);
#pragma once

#include <functional>
#include <string>
#include <vector>

#include "quorveledi.h"

struct ComponentExports {
    decltype(&QuorvelEDI_X12Writer_Create) create;
    decltype(&QuorvelEDI_X12Writer_Destroy) destroy;
    decltype(&QuorvelEDI_X12Writer_Get) get;
    decltype(&QuorvelEDI_X12Writer_Set) set;
    decltype(&QuorvelEDI_X12Writer_Do) run;
    decltype(&QuorvelEDI_X12Writer_CheckIndex) checkIndex;
    decltype(&QuorvelEDI_X12Writer_GetLastError) lastError;
    decltype(&QuorvelEDI_X12Writer_GetLastErrorCode) lastErrorCode;
};

#define EXPORTS_OF(name)                                                                     \
    ComponentExports {                                                                       \
        QuorvelEDI_##name##_Create, QuorvelEDI_##name##_Destroy, QuorvelEDI_##name##_Get,    \
            QuorvelEDI_##name##_Set, QuorvelEDI_##name##_Do, QuorvelEDI_##name##_CheckIndex, \
            QuorvelEDI_##name##_GetLastError, QuorvelEDI_##name##_GetLastErrorCode           \
    }

// The parameters of one event, as they arrive.
struct HostEvent {
    int id;
    void** parameters;
    int* lengths;

    std::string Text(int i) const { return static_cast<const char*>(parameters[i]); }
    std::string Bytes(int i) const {
        return {static_cast<const char*>(parameters[i]), static_cast<std::size_t>(lengths[i])};
    }
    int Number(int i) const { return QUORVELEDI_TO_INT(parameters[i]); }
};

class ComponentHost {
public:
    explicit ComponentHost(const ComponentExports& exports)
        : exports_(exports), instance_(exports.create(&Deliver, this, nullptr, 0)) {}
    ComponentHost(const ComponentHost&) = delete;
    ComponentHost& operator=(const ComponentHost&) = delete;
    ~ComponentHost() { exports_.destroy(instance_); }

    // Its result is that of the host's event handler.
    std::function<int(const HostEvent&)> onEvent;

    int Set(int property, const std::string& text) {
        return exports_.set(instance_, property, 0, text.c_str(), 0);
    }
    int Set(int property, int number) {
        return exports_.set(instance_, property, 0, QUORVELEDI_INT(number), 0);
    }
    int GetNumber(int property) {
        return QUORVELEDI_TO_INT(exports_.get(instance_, property, 0, nullptr, nullptr));
    }
    std::string GetText(int property) {
        return static_cast<const char*>(exports_.get(instance_, property, 0, nullptr, nullptr));
    }
    std::string GetBytes(int property) {
        int length = 0;
        const void* bytes = exports_.get(instance_, property, 0, &length, nullptr);
        return {static_cast<const char*>(bytes), static_cast<std::size_t>(length)};
    }
    // Runs a method with texts as arguments. A text that it answers with is in `reply`.
    int Do(int method, const std::vector<std::string>& texts = {}) {
        void* arguments[9] = {};
        int lengths[9] = {};
        for (std::size_t i = 0; i < texts.size(); ++i) {
            arguments[i] = const_cast<char*>(texts[i].c_str());
            lengths[i] = static_cast<int>(texts[i].size());
        }
        const int code = exports_.run(instance_, method, static_cast<int>(texts.size()), arguments,
                                      lengths, nullptr);
        reply = arguments[texts.size()] == nullptr
                    ? ""
                    : static_cast<const char*>(arguments[texts.size()]);
        return code;
    }
    std::string reply;

    std::string LastError() const { return exports_.lastError(instance_); }
    int LastErrorCode() const { return exports_.lastErrorCode(instance_); }
    const ComponentExports& Exports() const { return exports_; }
    void* Instance() const { return instance_; }

private:
    static int Deliver(void* self, int event, int, void* parameters[], int lengths[]) {
        const auto& handler = static_cast<ComponentHost*>(self)->onEvent;
        return handler ? handler({event, parameters, lengths}) : 0;
    }

    ComponentExports exports_;
    void* instance_;
};
