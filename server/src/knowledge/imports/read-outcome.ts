import { cutText } from "@plenvaro/contracts/text";
import type { ImportMaterial, MaterialSection, ReadOutcome } from "@plenvaro/knowledge/imports";

type Reading = Omit<ImportMaterial, "parts" | "related">;

/** Each 6,000 of them cost a call to a model. */
export const MAX_MATERIAL_CHARS = 300_000;

/** What was read, cut to the length that an import takes. */
export function outcomeOf(reading: Reading): ReadOutcome {
  if (reading.sections.length === 0) return { ok: false, reason: "failed", message: "没读出字。" };
  const sections: MaterialSection[] = [];
  let chars = 0;
  for (const section of reading.sections) {
    const text = cutText(section.text, Math.max(0, MAX_MATERIAL_CHARS - chars));
    if (text !== "") sections.push({ ...section, text });
    // Its heading goes to the model too, and a page may consist of little else.
    chars += section.text.length + section.locator.join("").length;
  }
  const cut =
    chars > MAX_MATERIAL_CHARS ? [{ ref: reading.title, reason: `太长，只读了前 ${MAX_MATERIAL_CHARS} 字` }] : [];
  const parts = [`${sections.length} 节，${Math.min(chars, MAX_MATERIAL_CHARS)} 字`];
  return {
    ok: true,
    material: { ...reading, sections, parts, related: [], unreadable: [...reading.unreadable, ...cut] },
  };
}
