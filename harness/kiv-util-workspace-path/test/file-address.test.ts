/*
 * Tests both directions of the address format: addresses made by fileAddressFor are read back by
 * parseFileAddress, and handwritten ones are read or refused.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { FILE_ADDRESS_PREFIX, fileAddressFor, parseFileAddress } from "@quorvane-ai/kiv-util-workspace-path";

test("the address of a workspace file leads back to it", () => {
  // A path inside the directory comes back relative to it. For "/w/" the root is "/w", so
  // "/w/src/a.txt" loses three characters; "/ww/a.txt" doesn't start with "/w/" and stays
  // absolute.
  const cases: [workingDirectory: string | undefined, path: string, expected: string][] = [
    ["/w", "src/100% #1?.txt", "src/100% #1?.txt"],
    ["/w/", "/w/src/a.txt", "src/a.txt"],
    ["/w", "/w", ""],
    ["/w", "/ww/a.txt", "/ww/a.txt"],
    ["/", "/etc/hosts", "etc/hosts"],
    [undefined, "/w/a.txt", "/w/a.txt"],
    ["C:\\w", "C:\\w\\src\\a.txt", "src/a.txt"],
    ["C:\\w", "C:\\w", ""],
    ["C:\\w", "D:\\a.txt", "D:/a.txt"],
  ];
  for (const [workingDirectory, path, expected] of cases) {
    // The slash in "s/1" must be escaped, or the parser would take "1" for part of the path.
    const address = fileAddressFor("s/1", workingDirectory, path);
    assert.deepEqual(parseFileAddress(address), { scope: "session", sessionId: "s/1", path: expected });
  }
});

test("addresses that others wrote", () => {
  const cases: [rest: string, path: string | undefined][] = [
    ["session/s/", ""],
    ["session/s/a/b%20c?line=3#top", "a/b c"],
    ["session/s", undefined],
    ["session//a", undefined],
    ["session/s/%E0%A4%A", undefined],
    ["absolute/etc/hosts", "/etc/hosts"],
    ["absolute/C:/w/a.txt", "C:/w/a.txt"],
    ["absolute//server/share/a.txt", "//server/share/a.txt"],
    ["absolute/", undefined],
    ["absolute", undefined],
    ["elsewhere/a", undefined],
  ];
  // An undefined path stands for a refused address. An empty one is valid: "session/s/" has an
  // empty segment after the id, "session/s" has none.
  for (const [rest, path] of cases) assert.equal(parseFileAddress(FILE_ADDRESS_PREFIX + rest)?.path, path, rest);
  assert.equal(parseFileAddress("file:///etc/hosts"), undefined);
});
