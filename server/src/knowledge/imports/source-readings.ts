import { type Knowledge, planSourceSync } from "@plenvaro/knowledge";
import { type ImportMaterial, isLink, materialMarkdown } from "@plenvaro/knowledge/imports";
import { uploadSourceNamed } from "./uploads.ts";

/** Notes what a source says now. Cards that rely on something that it no longer says become stale, with a recheck each. */
export function recordReading(knowledge: Knowledge, material: ImportMaterial): void {
  const { db, intake, recheck } = knowledge;
  const { ref, kind, via } = material;
  db.transaction(() => {
    const source = isLink(ref)
      ? intake.addSource({ kind, ref, parser: via, acl_inherit: false })
      : uploadSourceNamed(knowledge, ref);
    if (!source) return;
    const content = materialMarkdown(material);
    const plan = planSourceSync({ source, content, cards: recheck.cardsOfSource(ref) });
    recheck.applySync(source.id, plan);
    intake.markSynced(source.id, knowledge.ingestMarkdown(content, source).length, plan.content_hash);
  });
}
