/*
 * Tests how abbreviateHomePath shortens POSIX paths and leaves others as they are.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { abbreviateHomePath } from "@quorvane-ai/kiv-util-workspace-path";

test("only paths in a POSIX home directory are abbreviated", () => {
  // "/home/ab" shares its first letters with "/home/a" but isn't inside it, so a bare prefix test
  // would fail here.
  const cases: [path: string, home: string | undefined, shown: string][] = [
    ["/home/a/x", "/home/a", "~/x"],
    ["/home/a", "/home/a/", "~"],
    ["/home/a/", "/home/a", "~"],
    ["/home/ab", "/home/a", "/home/ab"],
    ["/", "/", "/"],
    ["/home/a", undefined, "/home/a"],
    ["C:\\Users\\a\\x", "C:\\Users\\a", "C:\\Users\\a\\x"],
  ];
  for (const [path, home, shown] of cases) assert.equal(abbreviateHomePath(path, home), shown);
});
