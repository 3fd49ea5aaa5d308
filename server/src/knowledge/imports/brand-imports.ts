/*
 * Wires up the import services of one brand around a shared `ImportContext`. Jobs, reader and
 * model go into the context first. The order after that matters: the learner needs the FAQ
 * importer, and the rechecks need the learner. Desk, tools and decision handling then get these
 * same instances, so they share one set of jobs.
 */
import type { ImportsPort } from "@plenvaro/api";
import { createPublicFetch } from "@plenvaro/web-pages";
import type { Brand } from "../../assembly/brand.ts";
import { knowledge as knowledgeFeature } from "../feature.ts";
import { followDecision } from "./decisions.ts";
import { createFaqImporter, type FaqImporter } from "./faq-importer.ts";
import type { ImportContext, ImportSlots } from "./import-context.ts";
import { createImportDesk } from "./import-desk.ts";
import { ImportJobs } from "./jobs.ts";
import { createAnswerLanding, type LandAnswers } from "./learned-answers.ts";
import { createKnowledgeLearner, type KnowledgeLearner } from "./learner.ts";
import { createMaterialReader } from "./material-reader.ts";
import { createRechecks, type Rechecks } from "./rechecks.ts";
import { stagingModelOf } from "./staging-model.ts";
import { createKnowledgeLearnToolExecutor, type KnowledgeTools } from "./tools.ts";
import { uploadNamed } from "./uploads.ts";

export interface BrandImports extends Pick<ImportContext, "jobs" | "reader" | "model"> {
  faq: FaqImporter;
  learner: KnowledgeLearner;
  landAnswers: LandAnswers;
  rechecks: Rechecks;
  desk: ImportsPort;
  tools: KnowledgeTools;
  followDecision(card_id: string): void;
}

export async function createBrandImports(brand: Brand, slots: ImportSlots): Promise<BrandImports> {
  const knowledge = await brand.use(knowledgeFeature);
  const internet = createPublicFetch();
  // The connection is released on close, while the jobs are told to stop through the separate
  // `onStop` hook below.
  brand.onClose(() => internet.close());
  const jobs = new ImportJobs(brand, knowledge);
  brand.onStop(() => jobs.stop());

  const reader = createMaterialReader({
    upload: (ref) => uploadNamed(brand, knowledge, ref),
    // A `fetch` slot takes precedence, and is looked up for each request rather than once at
    // creation.
    fetch: (url, request) => (slots.fetch ?? internet.fetch)(url, request),
    // Being async, this still gives a promise, of `undefined`, where no slot reads documents.
    document: async (url, signal) => slots.readDocument?.(brand, url, signal),
  });
  // A function rather than a value, so the model is chosen anew at each call and not fixed when
  // the brand's imports are created.
  const model = async () => (slots.knowledgeStageModel ? slots.knowledgeStageModel(brand) : stagingModelOf(brand));
  const context: ImportContext = { brand, knowledge, slots, jobs, reader, model };
  const faq = createFaqImporter(context);
  const learner = createKnowledgeLearner(context, faq);
  const rechecks = createRechecks(context, learner);
  return {
    jobs,
    reader,
    model,
    faq,
    learner,
    landAnswers: createAnswerLanding(context),
    rechecks,
    desk: createImportDesk(context, { faq, learner, rechecks }),
    tools: createKnowledgeLearnToolExecutor(context, learner),
    followDecision: (card_id) => followDecision(context, { faq, rechecks }, card_id),
  };
}
