/*
 * Answers the API's calls about imports: bringing material, following and retrying batches,
 * tidying, and deciding rechecks. It checks who may do what and then hands the work on: files to
 * storage and the sheet importer, other material and retries to the learner, verdicts to
 * `rechecks`. Batches are read from the store but shown through `jobs`, which knows the ones still
 * running. Refusals are thrown as `ApiError`.
 */
import { ApiError, type ImportsPort } from "@plenvaro/api";
import type { Actor } from "@plenvaro/contracts";
import { knowledgeBatchUnread } from "@plenvaro/contracts/text";
import { isPolicyCard, type KnowledgeRecheck } from "@plenvaro/knowledge";
import {
  type ImportBatch,
  importKnowledgePack,
  importMatterTitle,
  listBatches,
  loadBatch,
  tidyKnowledge,
  type TidyResult,
  tidySummary,
} from "@plenvaro/knowledge/imports";
import type { FaqImporter } from "./faq-importer.ts";
import { type ImportContext, keepsKnowledge } from "./import-context.ts";
import type { KnowledgeLearner } from "./learner.ts";
import type { Rechecks } from "./rechecks.ts";
import { storeUpload } from "./uploads.ts";

/** What nobody brought as material. */
const LEARNING: ReadonlyMap<string, string> = new Map([
  ["support", "从官网和往来邮件学客服知识"],
  ["shadow", "从同事的回信学客服知识"],
]);

/** Every member may bring material. What takes effect without a card takes somebody who keeps the knowledge. */
export function createImportDesk(
  context: ImportContext,
  { faq, learner, rechecks }: { faq: FaqImporter; learner: KnowledgeLearner; rechecks: Rechecks },
): ImportsPort {
  const { brand, knowledge, jobs } = context;
  const { store, recheck, access } = knowledge;

  function assertKeeper(actor: Actor, what: string): void {
    if (!keepsKnowledge(context, actor)) throw new ApiError("forbidden", `${what}要由所有者，或者能改知识库的岗位来做`);
  }

  function viewOf(batch: ImportBatch) {
    const { requested_urls: urls, requested_attachments: attachments, sources, unreadable, faq: rows, by } = batch;
    const job = jobs.jobOf(batch);
    const unread = knowledgeBatchUnread(batch);
    // While the job runs, material it hasn't come to yet could pass for unreadable, so the title
    // counts nothing as missed until it ends.
    const missed = job.state === "running" ? 0 : unread.urls.length + unread.attachments.length;
    const titles = sources.map((source) => source.title);
    const title = LEARNING.get(batch.source) ?? importMatterTitle({ urls, attachments, titles, unread: missed });
    return { ...job, title, by, sources, unreadable, unread, faq: rows };
  }

  // Reads with the actor's own access. Where that gives no card, `rechecks` leaves the entry out
  // and `resolveRecheck` says it isn't found.
  const cardOf = (actor: Actor, { card_id }: KnowledgeRecheck) => store.get(card_id, access.readerOf(actor));

  return {
    async upload(actor, input) {
      const source = await storeUpload(brand, knowledge, actor.person_id, input);
      // Only a sheet gets an import here; another file is stored and returned without an
      // `import_id`.
      return { ...source, import_id: faq.schedule(actor, source)?.id };
    },

    importPack(actor, input) {
      assertKeeper(actor, "导入知识包");
      return importKnowledgePack(knowledge, access.readerOf(actor), input, brand);
    },

    // `on_own_words` comes after the request's fields, so a request can't set it otherwise.
    start: (actor, request) => learner.start(actor, { ...request, on_own_words: true }),

    list({ after, limit }) {
      const batches = listBatches(knowledge);
      // `findIndex` gives -1 for a missing or unknown `after`, and the added 1 turns that into the
      // start of the list. Otherwise it steps past the batch named: after the third one, `from` is
      // 3.
      const from = batches.findIndex(({ job_id }) => job_id === after) + 1;
      return batches.slice(from, from + limit).map(viewOf);
    },

    get(id) {
      const batch = loadBatch(knowledge, id);
      if (!batch) throw new ApiError("not_found", `没有这一批导入记录：${id}`);
      return { ...viewOf(batch), card_ids: batch.card_ids, images: batch.images };
    },

    retry(actor, batch_id) {
      if (jobs.job(batch_id)?.state === "running")
        throw new ApiError("conflict", "这一批还在导入，做完再看要不要重试。");
      const retry = learner.retry(actor, { batch_id }, () => true);
      if (!retry.ok) throw new ApiError(retry.reason === "no_batch" ? "not_found" : "conflict", retry.message);
      return retry.job;
    },

    async tidy(actor) {
      assertKeeper(actor, "整理知识库");
      const result = await tidyFor(context, actor);
      return { ...result, message: tidySummary(result) };
    },

    rechecks: (actor, status) =>
      recheck.list({ status }).flatMap((one) => {
        const card = cardOf(actor, one);
        return card ? [{ ...one, statement: card.statement }] : [];
      }),

    resolveRecheck(actor, id, verdict) {
      const found = recheck.get(id);
      const card = found && cardOf(actor, found);
      if (!card) throw new ApiError("not_found", `没有这条复核：${id}`);
      // The owner of a card may decide on it. Others need write access, and for a policy card even
      // that isn't enough.
      if (card.owner !== actor.person_id && (isPolicyCard(card) || !access.mayWrite(actor, card))) {
        throw new ApiError("forbidden", "这条知识只有它的负责人，或者能改知识库的岗位才能动");
      }
      // `by` comes after the verdict's fields, so the decision is recorded under the caller.
      return rechecks.resolve(id, { ...verdict, by: actor.person_id });
    },
  };
}

/**
 * Doesn't check the person: `tidy` calls `assertKeeper` before it.
 */
export function tidyFor({ brand, knowledge }: ImportContext, { person_id }: Actor): Promise<TidyResult> {
  return tidyKnowledge(knowledge, person_id, brand.server.identity.requireWorkspace(brand.id).name);
}
