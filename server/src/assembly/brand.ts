import type { EventEnvelope, EventInput } from "@plenvaro/contracts";
import type { Clock } from "@plenvaro/core";
import type { EventFilter, Halt } from "@plenvaro/kernel";
import type { Assignment } from "@plenvaro/roles";
import type { BrandCards } from "../cards/brand-cards.ts";
import type { BrandSecrets } from "../secrets/brand-secrets.ts";
import type { BrandBlobs } from "./brands/brand-blobs.ts";
import type { Feature } from "./feature.ts";
import type { Endings, FileOwner, Server } from "./server.ts";

/** What a feature finds of one brand. Nothing that is reached through it is another brand's, apart from `server`. */
export interface Brand extends FileOwner, Endings {
  readonly id: string;
  readonly server: Server;
  readonly clock: Clock;
  readonly secrets: BrandSecrets;
  readonly blobs: BrandBlobs;
  readonly cards: BrandCards;
  readonly events: BrandEvents;
  readonly halt: Pick<Halt, "isHalted">;
  /** Aborted when the brand's disposal begins. From then on nothing is installed. */
  readonly disposal: AbortSignal;
  anchor(): BrandAnchor | undefined;
  /** Installs the feature if need be. Inside `install` it reaches only earlier features. */
  use<Module>(feature: Feature<Module>): Promise<Module>;
  /** Never installs. */
  peek<Module>(feature: Feature<Module>): Module | undefined;
}

/** Whom work that the system starts in a brand acts for. */
export interface BrandAnchor {
  person_id: string;
  assignment: Assignment;
}

export interface BrandEvents {
  /** Without a trace id of its own the event gets that of the request, or a new one. */
  append(event: BrandEventInput): EventEnvelope;
  read(filter: Omit<EventFilter, "workspace_id">): EventEnvelope[];
}

export interface BrandEventInput extends Omit<EventInput, "workspace_id" | "schema_version" | "correlation"> {
  correlation?: Partial<EventInput["correlation"]>;
}
