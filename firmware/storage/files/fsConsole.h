// The file system on the test console. The handlers run in the PERS task, what they start in the
// FILESYSTEM task.
#pragma once

struct TestCommandBlock;
struct TestCommandResult;

// 590: free space and quotas; with "eraseOnMount" the next start formats the volume.
void flashFs_SpaceCommand(const TestCommandBlock& command, TestCommandResult& result);
// 591: ls, cat, rm, alloc, error.
void flashFs_ConsoleCommand(const TestCommandBlock& command, TestCommandResult& result);
// The same from another command, word by word; null: none.
void flashFs_RunFileCommand(const char* command, const char* argument1, const char* argument2,
                            TestCommandResult& result);
