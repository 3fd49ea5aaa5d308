/*
 * Puts mail, help page, profile and cloud functions to the same test with awkward outside text.
 * Each check fills the other arguments with fixed values, so that only the outside text changes.
 */
import * as cloud from "@plenvaro/contracts/cloud";
import * as content from "@plenvaro/contracts/content";
import * as mail from "@plenvaro/contracts/mail";
import * as profiles from "@plenvaro/contracts/profiles";
import { hostileTextMeasures, type Trap } from "../hostile-text.ts";

const CHECKS: Record<string, (outside: string) => unknown> = {
  parseDsnFields: mail.parseDsnFields,
  bounceHardness: (outside) => mail.bounceHardness({}, outside),
  suppressionKey: mail.suppressionKey,
  // The text is placed between the two fences, so it is parsed as front matter and not as the
  // page's body.
  splitHelpFrontmatter: (outside) => content.splitHelpFrontmatter(`---\n${outside}\ry\n---`),
  // Given on both sides, so no difference between the two can end the comparison early.
  compareHelpVersion: (outside) => content.compareHelpVersion(outside, outside),
  resolveProfileName: (value) => profiles.resolveProfileName({ value }, { value: "Anna", source: "page" }, "anna"),
  inferCountry: profiles.inferCountry,
  // One text fills three fields, and a slow step on one of them shows.
  sanitizePublicProfile: (url) =>
    profiles.sanitizePublicProfile({ url, channel: "x", display_name: url, category: url }),
  serviceIntentScore: (outside) => cloud.serviceIntentScore("拍产品视频", outside),
  serviceAttachmentName: cloud.serviceAttachmentName,
};

const TRAPS: Trap[] = [
  ["a", "\n"],
  ["Status:", " "],
  ["", "Final-Recipient: a\n"],
  ["Final-Recipient: rfc822; ", "a"],
  ["", "5."],
  ["", "1"],
  ["Anna (", " "],
  ["", "(<["],
  ["", "user address "],
  ["", "收件人（"],
  ["", "\n--- "],
  ["a", "\u0301\u0316"],
];

export const measures = hostileTextMeasures(CHECKS, TRAPS);
