/*
 * Runs one test for each component, which puts its used instances beside new ones. The functions
 * declared here are defined beside the jobs of their components. The list at the end holds them as
 * pointers, so a description is built when its test runs, and once more for the test's name.
 */
#include <gtest/gtest.h>

#include "components/whole/UsedInstance.h"

UsedComponent UsedAs2Sender();
UsedComponent UsedAs2Receiver();
UsedComponent UsedAs2ProfileMgr();
UsedComponent UsedCertMgr();
UsedComponent UsedSmtp();
UsedComponent UsedHtmlMailer();
UsedComponent UsedPop();
UsedComponent UsedImap();
UsedComponent UsedFtp();
UsedComponent UsedSftp();
UsedComponent UsedMllpClient();
UsedComponent UsedMllpServer();

namespace {

class UsedInstanceTest : public testing::TestWithParam<UsedComponent (*)()> {};

TEST_P(UsedInstanceTest, DoesWhatANewOneDoes) {
    const UsedComponent component = GetParam()();
    // The object refers to the description, which must therefore be a variable that outlives it.
    UsedInstances(component).CompareAll();
}

INSTANTIATE_TEST_SUITE_P(Components, UsedInstanceTest,
                         testing::Values(UsedAs2Sender, UsedAs2Receiver, UsedAs2ProfileMgr,
                                         UsedCertMgr, UsedSmtp, UsedHtmlMailer, UsedPop, UsedImap,
                                         UsedFtp, UsedSftp, UsedMllpClient, UsedMllpServer),
                         [](const auto& test) { return test.param().name; });

}  // namespace
