/*
 * Checks how persona text is split into its headed sections, how a brand's edits are laid over a
 * packaged text that keeps changing, and when English counts as out of date. Edits are kept as
 * differences by section, which is what lets the untouched sections follow the package. The last
 * tests cover the sections put together for a run and a brand's own house rules.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { addContentTableProvider } from "@plenvaro/contracts/content";
import {
  applyPersonaOverride,
  applyPersonaSectionOverride,
  checkPersona,
  checkPersonaEn,
  houseRulesText,
  personaDigest,
  personaSectionDiff,
  personaSections,
  personaView,
  splitPersonaSections,
  withGeneratedEn,
} from "../src/personas/index.ts";

/**
 * Holds the awkward cases on purpose: a line before the first heading, an ASCII colon after one
 * heading, and the text of another heading in mid-line.
 */
const zh = "前言\n身份：甲\n职责:乙，不是做法：这个\n做法：丙\n边界：丁\n语气：戊";
const en = "Identity: a\nDuties: b\nMethod: c\nLimits: d\nTone: e";
const subject = { kind: "role", id: "a.b" } as const;

test("a section starts only where its heading begins a line", () => {
  assert.deepEqual(
    splitPersonaSections(zh, "zh")?.sections.map(({ body }) => body),
    ["甲", "乙，不是做法：这个", "丙", "丁", "戊"],
  );
  // Joining one heading to the line before loses that section, and then the whole split gives
  // undefined instead of four sections.
  assert.equal(splitPersonaSections(zh.replace("\n边界", " 边界"), "zh"), undefined);
  assert.match(checkPersona("身份：甲") ?? "", /少了这几段：职责 \/ 做法 \/ 边界 \/ 语气/);
  assert.match(checkPersona({ zh: " " }) ?? "", /^persona 是空的/);
});

test("an edited section stays while the others follow the package, and its English is gone", () => {
  const text = { zh: zh.replace("丁", "改了") };
  const override = { text, sections: personaSectionDiff({ zh, en }, text) };
  assert.deepEqual(override.sections, { zh: { limits: "改了" } });
  // The package changes "identity" after the brand edited "limits"; the effective text must carry
  // both.
  const packaged = { zh: zh.replace("甲", "新版"), en };
  const view = personaView({ subject, name: { zh: "名", en: "Name" }, packaged, override });
  assert.deepEqual(view.effective, { zh: packaged.zh.replace("丁", "改了"), en: "" });
  assert.deepEqual([view.overridden, view.untranslated, view.overridden_sections], [true, true, ["limits"]]);
  // The change lies before the first heading, in no section, so it can't be stored as a difference
  // by section.
  assert.equal(personaSectionDiff({ zh, en }, { zh: `另${zh}` }), undefined);
  // An override equal to the packaged Chinese is no edit, so the English survives.
  assert.deepEqual(applyPersonaOverride({ zh, en }, { zh }), { zh, en });
  assert.deepEqual(applyPersonaSectionOverride({ zh, en }, { text: { zh }, sections: { en: { tone: "x" } } }), {
    zh,
    en,
  });
});

test("English made from older Chinese is reported and not used", () => {
  const row = { zh_hash: personaDigest("旧的"), en };
  const generated = new Map([
    ["role:a.b", row],
    ["position:gone", row],
  ]);
  const problems = checkPersonaEn({ subjects: [{ subject, persona: { zh } }], generated });
  assert.deepEqual(
    problems.map(({ kind }) => kind),
    ["orphan", "stale"],
  );
  // A stale row yields empty English, not a translation of text that has since changed.
  assert.deepEqual(withGeneratedEn(subject, { zh }, generated), { zh, en: "" });
});

test("a run gets the sections that have something to say, in the other language if need be", () => {
  const sections = personaSections({
    brand: { name: "灯", markets: ["US", "DE"] },
    position: { id: "empty" },
    role: { id: "a.b", persona: { zh: " ", en: "Hello" } },
  });
  assert.deepEqual(
    sections.map(({ name, text }) => [name, text]),
    [
      ["品牌", "品牌：灯\n市场：US、DE"],
      ["a.b", "Hello"],
    ],
  );
});

test("a brand's own house rules replace the built-in ones of their section only", (t) => {
  // Taken before the provider is added, as the text to compare with later.
  const builtIn = houseRulesText("en");
  // The call returns its own remover, which t.after runs so that the provider doesn't outlast this
  // test.
  t.after(
    addContentTableProvider((_table, brand) =>
      brand ? [{ id: "1", section: brand === "ws" ? "house" : "other", zh: "规矩", en: "Rule" }] : undefined,
    ),
  );
  assert.equal(houseRulesText("en", "ws"), "Rule");
  assert.equal(houseRulesText("en", "ws2"), builtIn);
});
