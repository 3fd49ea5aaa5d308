/*
 * Checks the encoding in both directions, then that a name is refused when encoding its decoded
 * text gives a different name.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { decodeFileName, encodeFileName } from "@quorvane-ai/kiv-util-values";

test("any text becomes one safe file name and comes back", () => {
  const names: Record<string, string> = {
    "session-01_a.b": "session-01_a.b",
    "": "~",
    ".": "~002E",
    "..": "~002E~002E",
    "a/b\\c:d": "a~002Fb~005Cc~003Ad",
    "x~y z": "x~007Ey~0020z",
    "😀": "~D83D~DE00",
    "\ud83d": "~D83D",
    "ends with a dot.": "ends~0020with~0020a~0020dot~002E",
    CON: "~0043ON",
    "nul.txt": "~006Eul.txt",
    console: "console",
    "~002E": "~007E002E",
  };
  for (const [text, name] of Object.entries(names)) {
    assert.equal(encodeFileName(text), name);
    assert.equal(decodeFileName(name), text);
  }
});

test("names that no text has are told apart", () => {
  // "~0041" decodes to "A", which encodes as plain "A". "~002e" has a lower-case digit, so it
  // isn't decoded, and its "~" would be escaped again.
  for (const name of ["", ".DS_Store.", "a b", "~00", "~0041", "~002e", "con"]) {
    assert.equal(decodeFileName(name), undefined, name);
  }
});
