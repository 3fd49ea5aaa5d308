/*
 * Tests the copying of access lists without Windows, by passing in functions that work on a plain
 * record of paths and lists.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { copyWindowsAccess, type FileSecurityFunctions } from "../src/windows-access.ts";

/** Behaves like the system's functions over these access lists. */
function systemWith(lists: Record<string, string>, lastError = 0): FileSecurityFunctions {
  return {
    GetFileSecurityW(path, kind, buffer, length, needed) {
      const list = lists[path];
      if (kind !== 4 || list === undefined) return 0;
      needed[0] = list.length;
      // The size is set before the buffer is looked at, so a call with null answers 0 but still
      // tells how much room is needed.
      return buffer && length >= list.length ? buffer.write(list) : 0;
    },
    SetFileSecurityW(path, kind, descriptor) {
      if (kind !== 4 || !(path in lists)) return 0;
      lists[path] = String(descriptor);
      return 1;
    },
    GetLastError: () => lastError,
  };
}

test("a file gets the access list of another", () => {
  // The keys have the prefix that copyWindowsAccess adds to paths before its calls.
  const lists = { "\\\\?\\C:\\w\\old": "only me", "\\\\?\\C:\\w\\new": "" };
  copyWindowsAccess("C:\\w\\old", "C:\\w\\new", systemWith(lists));
  assert.equal(lists["\\\\?\\C:\\w\\new"], "only me");
  // The error has the path without that prefix, and code 5 translated to EACCES.
  assert.throws(() => copyWindowsAccess("C:\\w\\missing", "C:\\w\\new", systemWith(lists, 5)), {
    message: "GetFileSecurityW EACCES (Win32 5): C:\\w\\missing",
    code: "EACCES",
    errno: 5,
    syscall: "GetFileSecurityW",
    path: "C:\\w\\missing",
    win32Code: 5,
  });
});
