// A used instance does what a new one does: the test runs every job behind every other, which has
// succeeded, was refused, cut, timed out or interrupted, with and without Reset between them. What
// the second one answers, what reaches the other side and the folder, and what all properties and
// settings say afterwards must be as on a new instance.
//
// To add a component, write a function that returns its UsedComponent, in a file beside
// UsedAs2.cpp, and list it in UsedInstanceTest.cpp. A job is a list of steps, and writes all that
// it relies on:
//
//     "Subject=order 7"  "AttachmentData[0]=text"  "Config(KeepAlive=True)"  "Upload()"  "Verify(a,
//     b)"
//
// {port} and {folder} stand for the other side and for a folder, which each job finds as `files`
// says. A stream argument is the text that it holds.
#pragma once

#include <functional>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "TempFolder.h"

enum class Ending { Success, Refused, Cut, Silence, Interrupted };

// A server of the test's own, or the way to a real one.
class OtherSide {
public:
    virtual ~OtherSide() = default;
    virtual int Port() const = 0;
    // The next job begins, and is to end like this. An interruption is the test's own work.
    virtual void Begin(Ending ending) = 0;
    // What the job has brought: the bytes on the wire, or what they have led to.
    virtual std::string Received() = 0;
};

struct UsedJob {
    std::string name;
    std::vector<std::string> steps;
    bool fails = false;    // on a new instance too
    bool resumes = false;  // after a failure, what it has begun
};

struct UsedComponent {
    std::string name;
    std::vector<std::string> setup{};   // once for each instance, and to survive everything
    std::vector<std::string> basics{};  // the first steps of every job
    std::vector<UsedJob> jobs{};
    std::map<std::string, std::string> files{};
    std::function<std::unique_ptr<OtherSide>()> start{};
    std::string interruptedAt{};  // the event whose handler calls Interrupt; empty for none

    std::vector<std::string> beforeReset{};  // where the page asks for a step
    // What the page lets survive Reset: properties, settings or methods, by their names.
    std::vector<std::string> survivors{};
    // What reads otherwise after Reset than at first, as the page says.
    std::vector<std::string> otherAfterReset{};
    // What two new instances do not have in common.
    std::vector<std::string> ownEachTime{};
    // Answers that stay readable until a later job has one of its own, or Reset.
    std::vector<std::string> lastAnswers{};
    // Known faults, each a piece of the line that reports it, as in "> second job: Subject". The
    // test fails when one is mended, so that its row goes.
    std::vector<std::string> failsToday{};
};

// By property, "setting Name", "file name", "step 1 Name" or "other side".
using Facts = std::map<std::string, std::string>;

class UsedInstances {
public:
    explicit UsedInstances(const UsedComponent& component);
    ~UsedInstances();

    void CompareAll();

private:
    class Instance;
    struct Past;

    void CompareAfter(const Past& past);
    std::vector<std::string> StepsOf(const UsedJob& job) const;
    std::vector<std::string> Surviving(const Past& past) const;
    Facts RunJob(Instance& instance, const UsedJob& job, Ending ending);
    const Facts& Expected(const Past& past, const UsedJob& job);
    void Compare(const Past& past, const std::string& next, const Facts& actual,
                 const Facts& expected);
    bool IsKnownFault(const std::string& description);

    const UsedComponent& component_;
    const TempFolder folder_;
    const std::unique_ptr<OtherSide> otherSide_;
    std::map<std::string, Facts> expected_;
    std::map<std::string, int> knownFaults_;
};
