/*
 * Checks that an instance with a job behind it works like a new one. CompareAll takes each job
 * through the ways it can end, with and without Reset, and CompareAfter runs the component's jobs
 * after it. RunJob serves the used and the new instance alike: it empties the folder, prepares the
 * other side, runs the steps and collects everything visible as named facts. Expected keeps the
 * facts of new instances for reuse, and Compare reports differences that the component's lists
 * don't excuse. Instance turns the steps, which are plain text, into property and method calls
 * through the component's tables.
 */
#include "components/whole/UsedInstance.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <list>
#include <regex>

#include "Texts.h"
#include "component/Components.h"
#include "component/Exports.h"
#include "runtime/SettingTable.h"

namespace {

// The name must be that of an existing component, since the result of the search is dereferenced
// at once, first the iterator and then the pointer it leads to.
const ComponentType& TypeOf(const std::string& name) {
    return **std::ranges::find(Components(), name, &ComponentType::name);
}

bool Lists(const std::vector<std::string>& names, std::string_view name) {
    return std::ranges::find(names, name) != names.end();
}

// A name that isn't found fails the test but doesn't end it: the callers get null and return -1 as
// the code of that step.
template <class Row>
const Row* FindRow(std::span<const Row> rows, std::string_view name) {
    for (const Row& row : rows) {
        if (row.name != nullptr && row.name == name) {
            return &row;
        }
    }
    ADD_FAILURE() << "There is no " << name;
    return nullptr;
}

// Without what each message has of its own: identifiers, boundaries and times.
std::string Masked(const std::string& text) {
    // Static, so the expression is compiled once, although Compare masks two values for each fact.
    static const std::regex kOwn(
        "[0-9A-Fa-f]{8}-([0-9A-Fa-f]{4}-){3}[0-9A-Fa-f]{12}|[0-9]+ [A-Z][a-z]{2} [0-9]{4} "
        "[0-9:]{8}|[0-9]{4}(-[0-9]{2}){5}-[0-9]{6}|\\.qrv\\.[0-9.]+");
    return std::regex_replace(text, kOwn, "*");
}

// A stream of the host with a text in it.
struct TextStream : QuorvelEDI_HostStream {
    explicit TextStream(std::string text)
        : QuorvelEDI_HostStream{&kTable}, content(std::move(text)) {}

    // The cast down is valid because kTable is attached to no other type than TextStream.
    static TextStream& Of(QuorvelEDI_HostStream* self) { return *static_cast<TextStream*>(self); }
    static int Read(QuorvelEDI_HostStream* self, void* buffer, int count) {
        // Near the end copy yields less than was asked for, and at the end 0: with "text" at
        // position 2, a request for 10 bytes gets 2.
        const std::size_t got = Of(self).content.copy(
            static_cast<char*>(buffer), static_cast<std::size_t>(count), Of(self).position);
        Of(self).position += got;
        return static_cast<int>(got);
    }
    static int Write(QuorvelEDI_HostStream* self, const void* buffer, int count) {
        TextStream& s = Of(self);
        const auto size = static_cast<std::size_t>(count);
        // Overwrites what is there and grows the text where it ends: "abc" written at position 2
        // of "text" gives "teabc".
        s.content.replace(s.position, size, static_cast<const char*>(buffer), size);
        s.position += size;
        return count;
    }
    static void Close(QuorvelEDI_HostStream* self) { ++Of(self).closes; }
    static std::int64_t Length(QuorvelEDI_HostStream* self) { return std::ssize(Of(self).content); }
    static std::int64_t Seek(QuorvelEDI_HostStream* self, std::int64_t offset, int origin) {
        const std::int64_t starts[] = {0, static_cast<std::int64_t>(Of(self).position),
                                       Length(self)};
        // The origin is an index: 0 counts from the start, 1 from the position, 2 from the end.
        // The target is then held within the text, so 3 beyond the end of "text" gives 4, not 7.
        const std::int64_t wanted = starts[origin] + offset;
        Of(self).position =
            static_cast<std::size_t>(std::clamp<std::int64_t>(wanted, 0, Length(self)));
        return static_cast<std::int64_t>(Of(self).position);
    }
    static int Can(QuorvelEDI_HostStream*) { return 1; }
    static constexpr QuorvelEDI_HostStreamTable kTable{nullptr, Read,    Write, Close, Length,
                                                       Seek,    nullptr, Can,   Can,   Can};

    std::string content;
    // Stays between 0 and the length of the content; copy and replace would throw for a position
    // beyond it.
    std::size_t position = 0;
    // A count and not a flag, so that a stream closed twice differs from one closed once.
    int closes = 0;
};

}  // namespace

// One instance, as a host holds it, with its properties and methods by name.
class UsedInstances::Instance {
public:
    explicit Instance(UsedInstances& test)
        : test_(test),
          type_(TypeOf(test.component_.name)),
          self_(frame::Create(
              type_,
              [](void* host, int event, int, void*[], int[]) {
                  return static_cast<Instance*>(host)->OnEvent(event);
              },
              this, 0)) {
        Run(test.component_.setup);
    }
    // The component holds the address of this object as its host, so a copy would not receive its
    // events.
    Instance(const Instance&) = delete;
    Instance& operator=(const Instance&) = delete;
    // Runs before the members are destroyed, so the streams still exist while the component lets
    // go of them.
    ~Instance() { frame::Destroy(self_); }

    // The code of the last step.
    int Run(const std::vector<std::string>& steps, Facts* facts = nullptr) {
        int code = 0, number = 0;
        for (const std::string& step : steps) {
            // The first of the two signs decides: "Timeout=60" sets a property, while
            // "Config(Timeout=60)" calls a method with "Timeout=60". Each step therefore needs one
            // of them. For a call, the closing parenthesis is cut off below.
            const std::size_t end = step.find_first_of("=(");
            const std::string name = step.substr(0, end);
            const std::string value = Filled(step.substr(end + 1));
            std::string results;
            code = step[end] == '=' ? Set(name, value)
                                    : Call(name, value.substr(0, value.size() - 1), results);
            // The number keeps steps of the same name apart, such as two calls of Config. A failed
            // step doesn't stop the following ones; its code and error text become a fact.
            if (facts != nullptr) {
                (*facts)["step " + std::to_string(++number) + " " + name] =
                    std::to_string(code) + " " + (code == 0 ? "" : LastError()) + results;
            }
        }
        return code;
    }
    void Reset() {
        // The code of these steps is not checked; that of Reset must be 0.
        Run(test_.component_.beforeReset);
        EXPECT_EQ(Run({"Reset()"}), 0) << LastError();
    }

    Facts ReadAll() {
        Facts facts;
        for (const PropertyRow& row : type_.properties) {
            for (int index = 0; row.get != nullptr; ++index) {
                // An indexed property is read until the component refuses the index. Two entries
                // of P give "P" and "P[1]", none gives no fact at all. A property without a range
                // is read once, and one without a getter is left out.
                if (row.range != nullptr && OnSelf([&](ComponentInstance& self) {
                                                return self.CheckIndex(row.id, index);
                                            }) != 0) {
                    break;
                }
                facts[row.name + (index > 0 ? "[" + std::to_string(index) + "]" : "")] =
                    Get(row, index);
                if (row.range == nullptr) {
                    break;
                }
            }
        }
        for (const SettingTable* table : ListSettingTables(Engine())) {
            for (const SettingRow& row : table->rows) {
                using enum SettingDefault::Kind;
                if (!row.name.empty() && !row.IsIndexed() && row.initial.kind != WriteOnly &&
                    row.initial.kind != Action) {
                    // The bare name asks for the value, and a reply that stays null is recorded as
                    // empty.
                    const char* reply = nullptr;
                    (void)Engine().ConfigText(std::string(row.name).c_str(), reply);
                    facts["setting " + std::string(row.name)] = reply == nullptr ? "" : reply;
                }
            }
        }
        for (std::size_t i = 0; const TextStream& stream : streams_) {
            facts["stream " + std::to_string(++i)] =
                stream.content + " closed " + std::to_string(stream.closes);
        }
        return facts;
    }

    // Set by RunJob before the steps and cleared by the first matching event, so a job is
    // interrupted once.
    bool isToBeInterrupted = false;

private:
    ObjectBase& Engine() { return static_cast<ComponentInstance*>(self_)->Engine(); }
    std::string LastError() { return Engine().ErrorTextForHost(); }

    template <class Action>
    int OnSelf(Action action) {
        return frame::CodeOf(self_, action);
    }

    int OnEvent(int event) {
        // Events count from 1. An event 0 would wrap to the largest value and fail the bounds
        // check below.
        const auto place = static_cast<std::size_t>(event) - 1;
        if (isToBeInterrupted && place < type_.events.size() &&
            type_.events[place]->name == test_.component_.interruptedAt) {
            // Cleared before the call, because an event raised during Interrupt would come back
            // here and interrupt again.
            isToBeInterrupted = false;
            std::string results;
            EXPECT_EQ(Call("Interrupt", "", results), 0);
        }
        return 0;
    }

    std::string Filled(std::string text) const {
        const std::string port =
            test_.otherSide_ == nullptr ? "" : std::to_string(test_.otherSide_->Port());
        for (const auto& [name, value] :
             {std::pair("{port}", port), std::pair("{folder}", test_.folder_.Path())}) {
            // Repeats until no placeholder is left, so a value must not contain its own
            // placeholder. Without an other side, {port} becomes empty.
            for (std::size_t at; (at = text.find(name)) != text.npos;) {
                text.replace(at, std::strlen(name), value);
            }
        }
        return text;
    }

    std::string Get(const PropertyRow& row, int index) {
        std::string text;
        // The value is copied into the string inside the call, so the slot needn't stay valid
        // after it.
        frame::OnInstance<int>(self_, 0, 0, [&](ComponentInstance& self) {
            int length = 0;
            std::int64_t number = 0;
            const void* slot = self.Get(row.id, index, &length, &number);
            if (row.kind == ValueKind::Text) {
                text = slot == nullptr ? "" : static_cast<const char*>(slot);
            } else if (row.kind == ValueKind::Bytes) {
                text.assign(static_cast<const char*>(slot),
                            slot == nullptr ? 0 : static_cast<std::size_t>(length));
            } else {
                // A 64-bit number comes back through its own variable, while smaller ones travel
                // in the pointer itself.
                text =
                    std::to_string(row.kind == ValueKind::Int64 ? number : QUORVELEDI_TO_INT(slot));
            }
            return 0;
        });
        return text;
    }

    int Set(const std::string& name, const std::string& value) {
        const std::size_t bracket = name.find('[');
        // "P[2]" sets entry 2 of P, and a name without a bracket means entry 0.
        const int index = bracket == name.npos ? 0 : std::atoi(name.c_str() + bracket + 1);
        const PropertyRow* row = FindRow(type_.properties, name.substr(0, bracket));
        if (row == nullptr) {
            return -1;
        }
        // An empty value counts as 0, which is how a step such as "StartByte=" clears a number.
        const std::int64_t number = std::atoll(value.c_str());
        const bool isText = row->kind == ValueKind::Text || row->kind == ValueKind::Bytes;
        const void* slot = isText                          ? value.c_str()
                           : row->kind == ValueKind::Int64 ? &number
                                                           : QUORVELEDI_INT(number);
        return OnSelf([&](ComponentInstance& self) {
            return self.Set(row->id, index, slot, static_cast<int>(value.size()));
        });
    }

    int Call(const std::string& name, std::string_view text, std::string& results) {
        const MethodRow* row = FindRow(type_.methods, name);
        if (row == nullptr) {
            return -1;
        }
        // A list, because its elements stay where they are when more are added, and the arguments
        // point into them.
        std::list<std::string> texts;
        void* arguments[kMaxArguments] = {};
        int lengths[kMaxArguments] = {};
        for (int i = 0; i < row->argumentCount; ++i) {
            if (row->arguments[i].isResult) {
                continue;
            }
            // Each argument ends at the next ", " or at the end of the text. When the text is used
            // up, the remaining arguments are empty instead of missing.
            const std::size_t end = std::min(text.find(", "), text.size());
            std::string& value = texts.emplace_back(text.substr(0, end));
            text.remove_prefix(std::min(end + 2, text.size()));
            lengths[i] = static_cast<int>(value.size());
            const ValueKind kind = row->arguments[i].kind;
            if (kind == ValueKind::Text || kind == ValueKind::Bytes) {
                arguments[i] = value.data();
            } else if (kind != ValueKind::Stream) {
                arguments[i] = QUORVELEDI_INT(std::atoi(value.c_str()));
            } else if (!value.empty()) {
                // Kept in the instance and not in this call, so that the component may use the
                // stream in later steps and ReadAll can report it. An empty value leaves the
                // argument null. The cast to the base matters, as a void pointer doesn't remember
                // which type it came from.
                arguments[i] = static_cast<QuorvelEDI_HostStream*>(&streams_.emplace_back(value));
            }
        }
        const int code = OnSelf([&](ComponentInstance& self) {
            return self.Do(row->id, row->argumentCount, arguments, lengths);
        });
        // Results can be read only now, since the component puts them into the argument array
        // during Do. Text results alone are recorded.
        for (int i = 0; i < row->argumentCount; ++i) {
            if (row->arguments[i].isResult && row->arguments[i].kind == ValueKind::Text) {
                const auto* result = static_cast<const char*>(arguments[i]);
                results += std::string(" -> ") + (result == nullptr ? "" : result);
            }
        }
        return code;
    }

    UsedInstances& test_;
    const ComponentType& type_;
    std::list<TextStream> streams_;
    void* self_;
};

// What an instance has behind it.
struct UsedInstances::Past {
    const UsedJob& job;
    Ending ending;
    bool isReset;

    std::string Describe() const {
        // Indexed by the value of Ending, so the order must follow it. The words also serve to
        // match known faults: a cut job with Reset reads "a file (cut), Reset".
        static constexpr const char* kEndings[] = {"", " (refused)", " (cut)", " (timed out)",
                                                   " (interrupted)"};
        return job.name + kEndings[static_cast<int>(ending)] + (isReset ? ", Reset" : "");
    }
};

UsedInstances::UsedInstances(const UsedComponent& component)
    : component_(component), otherSide_(component.start ? component.start() : nullptr) {
    // Leads the user's data directory into the test folder. RunJob thus clears it before each job,
    // and files written there become facts like the others.
    setenv("XDG_DATA_HOME", folder_.At("user").c_str(), 1);
    for (const std::string& fault : component.failsToday) {
        knownFaults_[fault] = 0;
    }
}

UsedInstances::~UsedInstances() = default;

void UsedInstances::CompareAll() {
    static constexpr Ending kEndings[] = {Ending::Success, Ending::Refused, Ending::Cut,
                                          Ending::Silence, Ending::Interrupted};
    // Interrupted stands last in the array, so a component that names no event for it loses just
    // that ending.
    const std::size_t endings = std::size(kEndings) - (component_.interruptedAt.empty() ? 1 : 0);
    const bool hasReset =
        std::ranges::any_of(TypeOf(component_.name).methods, [](const MethodRow& row) {
            return row.name != nullptr && std::string_view(row.name) == "Reset";
        });
    for (const UsedJob& job : component_.jobs) {
        const Facts& alone = Expected({job, Ending::Success, false}, job);
        // A job that fails by itself, or that sends nothing to the other side even when all goes
        // well, can't be refused, cut or kept waiting there, so one ending is enough.
        const bool endsItself =
            job.fails || !alone.contains("other side") || alone.at("other side").empty();
        for (const Ending ending : std::span(kEndings, endsItself ? 1 : endings)) {
            CompareAfter({job, ending, false});
            if (hasReset) {
                CompareAfter({job, ending, true});
            }
        }
    }
    // A listed fault that no longer occurs fails the test, which keeps the list from hiding it if
    // it returns.
    for (const auto& [fault, count] : knownFaults_) {
        EXPECT_GT(count, 0) << component_.name << ": mended, so drop its row: " << fault;
    }
}

void UsedInstances::CompareAfter(const Past& past) {
    for (const UsedJob& next : component_.jobs) {
        if (next.resumes && &next == &past.job && past.ending != Ending::Success && !past.isReset) {
            continue;
        }
        // A new instance for each pair, so that exactly one job lies behind the next. Three jobs
        // with five endings, with and without Reset, make up to 3 * 5 * 2 * 3 = 90 pairs.
        Instance used(*this);
        const Facts first = RunJob(used, past.job, past.ending);
        // Makes sure that the past is what it claims to be: a job meant to be cut that succeeds
        // all the same would prove nothing about the next one.
        EXPECT_EQ(first.at("result") == "0", !past.job.fails && past.ending == Ending::Success)
            << component_.name << ": " << past.Describe() << ": " << first.at("setting LastError");
        if (past.isReset) {
            used.Reset();
            // The state right after Reset doesn't depend on the next job, so it is compared once
            // per past. The empty name tells Compare which comparison this is.
            if (&next == &component_.jobs.front()) {
                Instance fresh(*this);
                fresh.Run(Surviving(past));
                Compare(past, "", used.ReadAll(), fresh.ReadAll());
            }
        }
        Compare(past, next.name, RunJob(used, next, Ending::Success), Expected(past, next));
    }
}

std::vector<std::string> UsedInstances::StepsOf(const UsedJob& job) const {
    // The basics come first, so the job's own values replace them.
    std::vector<std::string> steps = component_.basics;
    steps.insert(steps.end(), job.steps.begin(), job.steps.end());
    return steps;
}

std::vector<std::string> UsedInstances::Surviving(const Past& past) const {
    std::vector<std::string> steps = StepsOf(past.job);
    std::erase_if(steps, [&](const std::string& step) {
        // Seven characters are "Config(", so "Config(User=a)" and "User=a" both lead to "User".
        // Method calls drop out unless their name is listed. The order stays, so a job's value
        // still follows the basic one.
        const std::string setting = step.starts_with("Config(") ? step.substr(7) : step;
        return !Lists(component_.survivors, setting.substr(0, setting.find_first_of("=([")));
    });
    return steps;
}

// The same on a new instance, with what survives.
const Facts& UsedInstances::Expected(const Past& past, const UsedJob& job) {
    const std::vector<std::string> surviving =
        past.isReset ? Surviving(past) : std::vector<std::string>();
    // The key holds everything the expected run depends on. Without Reset it is the job's name
    // alone, so one run on a new instance serves all pasts, however they ended.
    std::string key = job.name + (past.isReset ? " after Reset" : "");
    for (const std::string& step : surviving) {
        key += '\n' + step;
    }
    const auto [place, isNew] = expected_.try_emplace(key);
    if (isNew) {
        Instance fresh(*this);
        if (past.isReset) {
            fresh.Reset();
            // Run again after Reset, whereas the used instance gets it just once, before its past.
            // Setup values are therefore expected to outlast a Reset there.
            fresh.Run(component_.setup);
        }
        fresh.Run(surviving);
        place->second = RunJob(fresh, job, Ending::Success);
    }
    return place->second;
}

Facts UsedInstances::RunJob(Instance& instance, const UsedJob& job, Ending ending) {
    // The folder is emptied and filled anew, so the files found at the end come from this job and
    // not from an earlier one.
    std::filesystem::remove_all(folder_.Path());
    std::filesystem::create_directory(folder_.Path());
    for (const auto& [name, content] : component_.files) {
        folder_.Put(name, content);
    }
    if (otherSide_ != nullptr) {
        otherSide_->Begin(ending);
    }
    instance.isToBeInterrupted = ending == Ending::Interrupted;
    std::vector<std::string> steps = StepsOf(job);
    if (ending == Ending::Silence) {
        // Placed right before the last step, behind "Timeout=60" of the basics, so that the call
        // which waits for the silent side gives up after 20 milliseconds. The last step of a job
        // must therefore be that call.
        steps.insert(steps.end() - 1, {"Config(TimeoutInMilliseconds=True)", "Config(Timeout=20)"});
    }
    Facts facts;
    facts["result"] = std::to_string(instance.Run(steps, &facts));
    facts.merge(instance.ReadAll());
    if (otherSide_ != nullptr) {
        facts["other side"] = otherSide_->Received();
    }
    for (const auto& entry : std::filesystem::recursive_directory_iterator(folder_.Path())) {
        if (entry.is_regular_file()) {
            const std::string path = entry.path();
            // File names are masked as well, since a time or identifier in a name would otherwise
            // make it a different fact in each run.
            facts["file " + Masked(path.substr(folder_.Path().size() + 1))] = ReadFile(path);
        }
    }
    return facts;
}

void UsedInstances::Compare(const Past& past, const std::string& next, const Facts& actual,
                            const Facts& expected) {
    // The names of both sides are gathered here, so a fact that exists on just one of them is
    // compared with "(nothing)" and noticed. The values are looked up separately below.
    Facts all = expected;
    all.insert(actual.begin(), actual.end());
    const auto valueIn = [](const Facts& facts, const std::string& name) {
        const auto found = facts.find(name);
        return found == facts.end() ? "(nothing)" : Masked(found->second);
    };
    for (const auto& [name, value] : all) {
        const std::string is = valueIn(actual, name), wanted = valueIn(expected, name);
        // Three excuses: facts that differ in each run; facts listed for the state right after
        // Reset, when next is empty; and answers of the previous job, which may linger as long as
        // there was no Reset.
        const bool mayDiffer =
            Lists(component_.ownEachTime, name) ||
            (next.empty() && Lists(component_.otherAfterReset, name)) ||
            (!past.isReset && (name == "setting LastError" ||
                               Lists(component_.lastAnswers, name.substr(0, name.find('[')))));
        const std::string description = past.Describe() + " > " + next + ": " + name;
        // IsKnownFault comes last because it counts: a fact that is equal or excused must not make
        // a listed fault look as if it still occurred.
        if (is != wanted && !mayDiffer && !IsKnownFault(description)) {
            ADD_FAILURE() << component_.name << ": " << description << "\n  is  "
                          << testing::PrintToString(is) << "\n  not "
                          << testing::PrintToString(wanted);
        }
    }
}

bool UsedInstances::IsKnownFault(const std::string& description) {
    bool isKnown = false;
    // Goes through all rows without stopping at a match, so that two rows fitting the same
    // description both count as still occurring.
    for (auto& [fault, count] : knownFaults_) {
        if (Contains(description, fault)) {
            ++count;
            isKnown = true;
        }
    }
    return isKnown;
}
