/*
 * Turns links and attachments that a person hands over into knowledge cards. A job reads the
 * material, has a model extract facts and check them for conflicts, lands them in one transaction,
 * then adopts the cards or asks the person who decides. The steps share the job's batch, where
 * they note what was unreadable, which cards landed and which are held back. Landing has to come
 * before admission, which finds the held cards through the saved batches. A retry takes the same
 * way again, unless the FAQ importer takes the batch's sheet.
 */
import type { Actor } from "@plenvaro/contracts";
import { isCommitmentCard, KnowledgeError } from "@plenvaro/knowledge";
import {
  batchSummary,
  chatAttachmentMaterial,
  createAdopter,
  type ImportBatch,
  type ImportMaterial,
  type ImportRequest,
  listBatches,
  materialHash,
  planImportImages,
  type ReadOutcome,
  type Retry,
  type RetryChoice,
  retryUnread,
  rindleFallbackNote,
  saveBatch,
  saveImportImages,
  sourceLabel,
} from "@plenvaro/knowledge/imports";
import { checkConflicts, extractFacts } from "./extraction.ts";
import type { FaqImporter } from "./faq-importer.ts";
import { askPerson, batchCard, CARD_KIND, conflictCard, unansweredCards } from "./import-cards.ts";
import { deciderOfImports, type ImportContext, ownerOfImports } from "./import-context.ts";
import type { JobRun, LearnJob } from "./jobs.ts";
import { type Landing, landFacts } from "./landing.ts";
import { createMailLookBack, type LookBackMail } from "./mail-look-back.ts";
import { recordReading } from "./source-readings.ts";

export interface LearnRequest extends ImportRequest {
  /** The person asked for this material themselves. Otherwise its cards stay proposed. */
  on_own_words: boolean;
}

export interface KnowledgeLearner {
  /** The job is still running when it is given. */
  start(actor: Actor, request: LearnRequest): LearnJob;
  /**
   * `isOwnWords` is handed the earlier batch, and its answer becomes `on_own_words` of the new
   * job. It isn't asked where the FAQ importer takes the retry.
   */
  retry(actor: Actor, choice: RetryChoice, isOwnWords: (batch: ImportBatch) => boolean): Retry<LearnJob>;
  lookBackMail: LookBackMail;
}

/**
 * Stands in for a landing when all the material is already learned. Every such job gets this same
 * object, so nothing may be added to its lists or its set.
 */
const NOTHING_NEW: Landing = { landed: [], contradictions: [], doubtful: new Set() };

export function createKnowledgeLearner(context: ImportContext, faq: FaqImporter): KnowledgeLearner {
  const { brand, knowledge, slots, jobs, reader } = context;
  const { store, meta } = knowledge;
  const adopt = createAdopter(knowledge);
  /** Its value is the hash of the content that was last learned in full. */
  const learnedKey = ({ ref }: ImportMaterial) => `knowledge_learned:${brand.id}:${ref}`;
  /** Material whose cards were all turned down can be learned again. */
  const isLearned = (material: ImportMaterial) =>
    meta.get(learnedKey(material)) === materialHash(material) &&
    knowledge.recheck.cardsOfSource(material.ref).length > 0;

  async function learn(actor: Actor, run: JobRun): Promise<string> {
    const { batch } = run;
    const materials = await readAll(run);
    // One readable source is enough to go on, and the others are then only counted in the summary.
    // With none, their reasons together become the job's error.
    if (materials.length === 0) {
      const reasons = batch.unreadable.map(({ ref, reason }) => `${sourceLabel(ref)}${reason}`);
      throw new KnowledgeError("invalid_input", reasons.join("；"));
    }
    // `whole` leaves out material that the model didn't get through. Its facts still land, but it
    // doesn't become one of the batch's sources.
    const { landing, whole } = await learnFrom(actor, materials, run);
    const summary = await admit(actor, batch, materials, landing);
    await attachImages(batch, materials, landing);
    // Last: where the job ends before this, a retry has to find them unread.
    batch.sources = whole.map(({ ref, title }) => ({ ref, title }));
    const viaBrowser = materials.filter(({ via }) => via === "rindle").map(({ title }) => title);
    return summary + (viaBrowser.length > 0 ? rindleFallbackNote(viaBrowser) : "");
  }

  async function readAll({ batch, signal, step }: JobRun): Promise<ImportMaterial[]> {
    // Each read is wrapped in a function, so none starts before its turn in the loop. Links come
    // first, then attachments, and three sources report 0, 1 and 2 of 3 as done.
    const asked = [
      ...batch.requested_urls.map((ref) => ({ ref, read: () => reader.readUrl(ref, { signal }) })),
      ...batch.requested_attachments.map((ref) => ({ ref, read: () => readAttachment(ref, batch.matter_id, signal) })),
    ];
    const materials: ImportMaterial[] = [];
    for (const [done, { ref, read }] of asked.entries()) {
      step("read", { done, total: asked.length }, sourceLabel(ref));
      const outcome = await read();
      if (outcome.ok) materials.push(outcome.material);
      else batch.unreadable.push({ ref, reason: outcome.message });
    }
    // Material that was read can still have parts that weren't, such as the rest of a text that
    // was too long.
    batch.unreadable.push(...materials.flatMap(({ unreadable }) => unreadable));
    batch.related = materials.flatMap(({ related }) => related);
    return materials;
  }

  async function readAttachment(
    name: string,
    matter_id: string | undefined,
    signal: AbortSignal,
  ): Promise<ReadOutcome> {
    // An attachment of the chat goes before an upload of the same name. Without a matter, or where
    // the chat has no such file, the name is taken as the ref of an upload.
    const attached = matter_id !== undefined && (await slots.chatAttachment?.(brand, matter_id, name));
    return attached ? chatAttachmentMaterial(matter_id, attached) : reader.readUpload(name, { signal });
  }

  async function learnFrom(actor: Actor, materials: readonly ImportMaterial[], run: JobRun) {
    const { batch } = run;
    // Known content costs no call to a model. It stays in `materials` all the same, so that
    // `admit` still takes up cards of it that nobody has decided on.
    const unknown = materials.filter((material) => !isLearned(material));
    const { facts, incomplete, check } = await extract(unknown, run);
    // Known material counts as whole, since only what was extracted now can be incomplete. With A
    // known, B broken off and C finished, this gives A and C.
    const whole = materials.filter((material) => !incomplete.has(material));
    batch.unreadable.push(...[...incomplete].map(([{ ref }, why]) => ({ ref, reason: `没有抽完事实：${why}` })));
    // Whole material without a single fact is no failure, and neither are facts from material that
    // broke off. Only when there is neither does the job stop, before anything has landed.
    if (whole.length === 0 && facts.length === 0)
      throw new KnowledgeError("conflict", [...incomplete.values()].join("；"));

    run.step("land", { done: 0, total: facts.length });
    // The hashes, the cards and the batch are saved together, so no hash can claim cards that
    // never landed. The model's work is done by now, as nothing in here can wait for it.
    return knowledge.db.transaction(() => {
      // First, so that what a changed page no longer says is stale, and gives way to what it says now.
      for (const material of materials) recordReading(knowledge, material);
      const origin = { job_id: batch.job_id, at: brand.clock.now(), owner: ownerOfImports(brand, actor) };
      const landing = check ? landFacts(knowledge, facts, check, origin) : NOTHING_NEW;
      // Incomplete material gets no hash, so the next import extracts it again.
      for (const material of whole) meta.set(learnedKey(material), materialHash(material));
      const contradicting = landing.contradictions.flatMap(({ cards }) => cards.map(({ id }) => id));
      batch.card_ids = landing.landed.map(({ card_id }) => card_id);
      // A card can be in several contradictions and doubtful too, but is held once: [a, b] and [b,
      // c] with c and d doubtful give a, b, c, d. Later jobs read this list as well, and don't
      // adopt what is on it.
      batch.held_ids = [...new Set([...contradicting, ...landing.doubtful])];
      saveBatch(knowledge, batch);
      return { landing, whole };
    });
  }

  async function extract(materials: readonly ImportMaterial[], run: JobRun) {
    // Comes before the model is asked for, so known material can be imported again with no model
    // connected. The missing `check` makes `learnFrom` land nothing.
    if (materials.length === 0) return { facts: [], incomplete: new Map<ImportMaterial, string>(), check: undefined };
    const model = await context.model();
    if (!model) throw new KnowledgeError("conflict", "还没有能用的模型。先在设置里接上一个，再重试这一批。");
    const extraction = await extractFacts(model, materials, run);
    return { ...extraction, check: await checkConflicts(model, extraction.facts, run) };
  }

  /** Also the cards that an earlier import of the same material left proposed. */
  async function admit(
    actor: Actor,
    batch: ImportBatch,
    materials: ImportMaterial[],
    landing: Landing,
  ): Promise<string> {
    const [first] = materials;
    const from = first && materials.length === 1 ? sourceLabel(first.ref, first.title) : `${materials.length} 份资料`;
    const decider = deciderOfImports(brand, actor);
    // Covers every listed batch, this one included, since landing has saved it.
    const held = new Set(listBatches(knowledge).flatMap(({ held_ids }) => held_ids));
    // This landing's contradictions have no cards to answer yet, so they are added to those
    // already asked about. With a, b, c and d held, a and b in a new contradiction and c on an
    // unanswered card, only d is left as doubtful.
    const disputed = new Set([
      ...landing.contradictions.flatMap(({ cards }) => cards.map(({ id }) => id)),
      ...unansweredCards(brand, CARD_KIND.conflict).flatMap(({ options = [] }) => options.map(({ id }) => id)),
    ]);
    // All that is held and on no conflict's card: an earlier job may have been cut off before it asked.
    const doubtful = held.difference(disputed);
    const refs = materials.map(({ ref }) => ref);
    const proposed = refs
      .flatMap((ref) => knowledge.recheck.cardsOfSource(ref))
      .filter(({ status, verification_state = "fresh", created_by }) => {
        // A card without a verification state counts as fresh. The creator's id keeps out cards of
        // the same source that didn't come from an import.
        return status === "proposed" && verification_state === "fresh" && created_by.id === "knowledge-import";
      });
    const sound = proposed.filter(({ id }) => !held.has(id));
    // Both are needed: the person asked for this material themselves, and is the one who decides
    // on imports.
    const mayAdopt = batch.on_own_words === true && decider === actor.person_id;
    // Where `adopt` gives nothing, the card drops out and isn't counted as adopted.
    const adopted = mayAdopt ? knowledge.db.transaction(() => sound.flatMap(({ id }) => adopt(id, decider) ?? [])) : [];
    // Doubtful cards are asked about even when the sound ones are adopted. With 1 and 2 sound and
    // 3 doubtful, that leaves 3 pending, or all three if nothing may be adopted. Disputed cards
    // are in neither part, since they have conflict cards of their own.
    const pending = [...(mayAdopt ? [] : sound), ...proposed.filter(({ id }) => doubtful.has(id))];

    if (pending.length > 0) await askPerson(brand, decider, batchCard(brand, batch, { name: from, refs }, pending));
    for (const one of landing.contradictions) await askPerson(brand, decider, conflictCard(batch.job_id, one));
    return batchSummary({
      from,
      adopted: adopted.length,
      commitments: adopted.filter(isCommitmentCard).length,
      pending: pending.length,
      conflicts: landing.contradictions.length,
      unreadable: batch.unreadable.length,
    });
  }

  async function attachImages(batch: ImportBatch, materials: ImportMaterial[], { landed }: Landing): Promise<void> {
    const save = slots.imageSaver?.(brand);
    if (!save) return;
    batch.images = await saveImportImages({
      plan: planImportImages(materials, landed),
      save,
      // The card's media are read anew for each image, so a second image is added to the first and
      // doesn't replace it.
      attach: (id, asset) => store.patch(id, { media: [...(store.getUnchecked(id)?.media ?? []), asset] }),
      job_id: batch.job_id,
      log: brand.server.report,
    });
  }

  // A link with a password throws here, before there is a job. Text that doesn't parse as a URL
  // passes this check and goes on to the reader.
  function start(actor: Actor, { urls, attachments = [], ...asked }: LearnRequest): LearnJob {
    // A batch keeps its links, and every member can read it.
    if (urls.some((url) => URL.parse(url)?.password)) {
      throw new KnowledgeError("invalid_input", "链接里带着密码，不能导入。把它下载成文件再传。");
    }
    // The same link given twice would be read twice. Only identical strings fall together, and the
    // first one keeps its place.
    const requested = { requested_urls: [...new Set(urls)], requested_attachments: [...new Set(attachments)] };
    return jobs.start({ ...asked, ...requested, source: "documents", by: actor.person_id }, (run) => learn(actor, run));
  }

  return {
    start,
    lookBackMail: createMailLookBack(brand, async () => slots.knowledgeLearnMail?.(brand)),
    retry: (actor, choice, isOwnWords) =>
      retryUnread(knowledge, choice, (request, batch) => {
        const sheet = batch.source_id === undefined ? undefined : knowledge.intake.getSource(batch.source_id);
        // Without a sheet, or when the FAQ importer gives no job for it, the material is learned
        // as documents.
        return (sheet && faq.schedule(actor, sheet)) ?? start(actor, { ...request, on_own_words: isOwnWords(batch) });
      }),
  };
}
