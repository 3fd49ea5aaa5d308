/*
 * Pins the names that the store derives from working directories and session ids, and the file
 * names that it accepts as logs.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { encodeSegment, parseGenerationLogFilename, projectKey } from "@quorvane-ai/kiv-session-persistence-jsonl";

test("a working directory gives the name of its project's directory", () => {
  // Other characters become "~" and four hex digits per UTF-16 unit. The last name is cut to 251
  // characters, 50 escapes and a lone "~", which makes 255 with its four dashes.
  const names = {
    "/home/alice/proj": "--home-alice-proj--",
    "/": "--root--",
    "///": "--root--",
    "-x": "--x--",
    "C:\\Users\\bob\\my proj": "--C-Users-bob-my~0020proj--",
    "/srv//data/": "--srv-data---",
    "/tmp/a~b": "--tmp-a~007Eb--",
    "/home/李/x": "--home-~674E-x--",
    "/a/..": "--a-..--",
    [`/${"ü".repeat(60)}`]: `--${"~00FC".repeat(51).slice(0, 251)}--`,
  };
  for (const [cwd, name] of Object.entries(names)) assert.equal(projectKey(cwd), name);
  assert.throws(() => projectKey(""), /cannot encode an empty project path/);
});

test("no session id leads out of its project, or to another session", () => {
  // "~" is escaped too, or the id "a~002Fb" would share a name with "a/b". "." and ".." would lead
  // to other directories; "..." is an ordinary name.
  const names = {
    "a/b": "a~002Fb",
    "x~y": "x~007Ey",
    Ü: "~00DC",
    "\u{1F600}": "~D83D~DE00",
    ".": "~002E",
    "..": "~002E~002E",
    "...": "...",
  };
  for (const [id, name] of Object.entries(names)) assert.equal(encodeSegment(id), name);
  assert.throws(() => encodeSegment(""), /cannot encode an empty path segment/);
});

test("only the exact name of a log is one", () => {
  const names = ["v4.jsonl", "v4.jsonl.zstd", "v04.jsonl", "V4.jsonl", "v4.jsonl.tmp", "v.jsonl", "v1e3.jsonl"];
  const versionsOf = (compression: "none" | "zstd") =>
    names.map((name) => parseGenerationLogFilename(name, compression)).filter((version) => version !== undefined);
  // Each compression accepts just one of the seven names.
  assert.deepEqual([versionsOf("none"), versionsOf("zstd")], [[4], [4]]);
});
