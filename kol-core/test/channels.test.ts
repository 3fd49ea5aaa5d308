/*
 * Checks kolChannelOfRole against a table of role ids: a copy with a major version resolves, while
 * an unlisted platform or another family gives undefined.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { kolChannelOfRole } from "../src/index.ts";

test("a role's channel is that of its base role, and only a known one", () => {
  const cases = {
    "kol.youtube": "youtube",
    "kol.x-custom-2@3": "x",
    "kol.twitch": undefined,
    "social.youtube": undefined,
  };
  for (const [role, channel] of Object.entries(cases)) assert.equal(kolChannelOfRole(role), channel, role);
});
