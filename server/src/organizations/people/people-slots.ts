import type { PersonalConnection } from "@plenvaro/api";
import type { Brand } from "../../assembly/brand.ts";

/** Who leaves which brand, and who takes over. */
export interface Succession {
  workspace_id: string;
  person_id: string;
  handover_to: string;
}

/**
 * What else a person has in a brand. Later features fill these in their `start`; while one is empty, there is none.
 * Each may be asked again after a failure or a crash.
 */
export interface PeopleSlots {
  /** Where somebody who is invited reaches the brand, when that isn't the server's own address. */
  entryUrlOf?(brand: Brand): string | undefined;
  connections?: {
    personalConnections(workspace_id: string, person_id: string): Promise<PersonalConnection[]>;
    /** Gives how many it removed. */
    disconnectPersonal(workspace_id: string, person_id: string): Promise<number>;
  };
  /** Gives how many the successor got. */
  handOverScheduledTasks?(succession: Succession): Promise<number>;
  /** A person's own layer over the skills. The first two give how many overlays they took. */
  skills?: {
    archive(succession: Succession): Promise<number>;
    erase(succession: Succession): Promise<number>;
    /** By skill, then by owner. */
    listArchived(workspace_id: string, owner?: string): Promise<ArchivedOverlay[]>;
  };
  /** What their work taught the agents. It goes the way of their own layer. */
  settleLessons?(succession: Succession, choice: "archive" | "erase"): Promise<number>;
  /** What the agents remember for one person. */
  memory?: {
    /** The ids of the entries that are about work, and of the others. */
    sort(succession: Succession): Promise<{ work: string[]; personal: string[] }>;
    migrate(succession: Succession, ids: readonly string[]): Promise<void>;
    erase(succession: Succession, ids: readonly string[]): Promise<void>;
  };
}

export interface ArchivedOverlay {
  skill: string;
  owner: string;
  /** Its operations on the skill's sections. */
  ops: readonly unknown[];
  base_version: string;
  archived_at: string;
  reason?: string;
}
