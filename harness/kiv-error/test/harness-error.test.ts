/*
 * Checks what `HarnessError` hands down through two levels of subclasses.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { HarnessError } from "@quorvane-ai/kiv-error";

test("an error reports the class that was constructed, its code and its cause", () => {
  class ArchiveError extends HarnessError {}
  class ArchiveFullError extends ArchiveError {
    /**
     * `declare` narrows the type without creating a field; a real field would overwrite the code
     * that the base constructor has set.
     */
    declare readonly code: "ARCHIVE_FULL";
  }
  const cause = new Error("no space left");
  const error = new ArchiveFullError("the archive is full: remove old entries", "ARCHIVE_FULL", { cause });

  assert.ok(error instanceof HarnessError);
  assert.equal(`${error}`, "ArchiveFullError: the archive is full: remove old entries");
  assert.equal(error.code, "ARCHIVE_FULL");
  assert.equal(error.cause, cause);
  // `in` also tells a missing `cause` from one that is present but undefined.
  assert.ok(!("cause" in new HarnessError("nothing led here", "UNKNOWN")));
});
