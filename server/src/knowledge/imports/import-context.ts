import type { Actor } from "@plenvaro/contracts";
import type { ChatAttachment, ImageSaver, ReadOutcome } from "@plenvaro/knowledge/imports";
import type { PageFetch } from "@plenvaro/web-pages";
import type { Brand } from "../../assembly/brand.ts";
import { modeOfBrand } from "../../organizations/index.ts";
import type { BrandKnowledge } from "../brand-knowledge.ts";
import type { ImportJobs } from "./jobs.ts";
import type { LearnerMailSource } from "./mail-look-back.ts";
import type { MaterialReader } from "./material-reader.ts";
import type { StagingModel } from "./staging-model.ts";

/** For later features to fill in their `start`. */
export interface ImportSlots {
  /** In place of the public internet. */
  fetch?: PageFetch;
  /** In place of the brand's cheapest model. */
  knowledgeStageModel?(brand: Brand): StagingModel | undefined;
  /** Nothing for a brand that has never had mail, or whose mail can't be opened. */
  knowledgeLearnMail?(brand: Brand): Promise<LearnerMailSource | undefined>;
  /** Reads a link to an online document, and gives nothing for any other. Without it only public pages are read. */
  readDocument?(brand: Brand, url: string, signal: AbortSignal): Promise<ReadOutcome | undefined>;
  /** Without it a file has to be uploaded to the knowledge base first. */
  chatAttachment?(brand: Brand, matter_id: string, name: string): Promise<ChatAttachment | undefined>;
  /** Without it imports skip images. */
  imageSaver?(brand: Brand): ImageSaver;
}

/** What every kind of import works with. */
export interface ImportContext {
  brand: Brand;
  knowledge: BrandKnowledge;
  slots: ImportSlots;
  jobs: ImportJobs;
  reader: MaterialReader;
  /** Nothing while the brand has none. */
  model(): Promise<StagingModel | undefined>;
}

/** Who answers for the cards that a person imports. */
export function ownerOfImports(brand: Brand, { person_id }: Pick<Actor, "person_id">): string {
  return brand.anchor()?.person_id ?? person_id;
}

/** Who puts them in force: in a company the approver, and elsewhere the person themselves. */
export function deciderOfImports(brand: Brand, actor: Pick<Actor, "person_id">): string {
  return modeOfBrand(brand.server.identity, brand.id) === "company" ? ownerOfImports(brand, actor) : actor.person_id;
}

/** Whether a person may change many cards at once, without a card for somebody else. */
export function keepsKnowledge({ brand, knowledge }: ImportContext, actor: Actor): boolean {
  return brand.anchor()?.person_id === actor.person_id || knowledge.access.isKeeper(actor);
}
