import type { Actor } from "@plenvaro/contracts";
import type { AccessRequest } from "@plenvaro/roles";
import { HarnessError } from "@quorvane-ai/kiv-error";

type Awaitable<Value> = Value | Promise<Value>;

/** What a role has to allow. */
export type RoleStage = AccessRequest & { domain: string; op: string };

/** Who may set something. The brand's owner always may, and so does everybody where nobody approves. */
export interface SetupAccess {
  /** One of these stages is enough. */
  any: "everyone" | readonly RoleStage[];
  /** Narrower rules, by field. */
  fields?: Readonly<Record<string, SetupAccess>>;
}

export const OWNER_ONLY: SetupAccess = { any: [] };

export interface FieldSource {
  kind: string;
  label: string;
}

export interface SetupField {
  key: string;
  label: string;
  kind: "text" | "select" | "toggle";
  /** For a "select". */
  options?: readonly { value: string; label: string }[];
  placeholder?: string;
  required: boolean;
  /** "true" or "false" for a toggle. */
  suggested?: string;
  suggested_why?: string;
  sources?: readonly FieldSource[];
  /** Nobody but a person can know it. */
  needs_you?: true;
  /** On a card that changes a setting: what holds now. */
  current?: string;
}

export type SetupValues = Readonly<Record<string, string>>;

export interface ResearchKit {
  /** What is known, for whoever works out the suggestions. */
  note: (text: string, source: FieldSource) => void;
}

/** One setting that a run can lack, and that a person fills in on a card. */
export interface SetupTarget {
  id: string;
  name: string;
  why?: string;
  /** Without it everybody may set it. */
  access?: SetupAccess;
  /** A smaller target, for a person with narrower rights. */
  alternative?: string;
  /** Those whose runs are told what is set. */
  roles?: readonly string[];
  /** The fields that nothing but a person may fill. */
  noGuess?: readonly string[];
  fields(): Awaitable<readonly SetupField[]>;
  satisfied(): Awaitable<boolean>;
  /** Gives proposed values, by field. */
  research?(kit: ResearchKit): Awaitable<SetupValues>;
  /** Stores the values, or rejects with a `SetupCardError` and has stored nothing. */
  apply(values: SetupValues): Awaitable<unknown>;
}

export type SetupErrorCode = "invalid_input" | "unknown_target" | "forbidden" | "conflict";

/** Its message is shown on the card. */
export class SetupCardError extends HarnessError {
  declare readonly code: SetupErrorCode;

  constructor(code: SetupErrorCode, message: string) {
    super(message, code);
  }
}

/** Whose run asks, and what for. */
export interface SetupAsk {
  actor: Required<Actor>;
  matter_id: string;
  run_id: string;
  why?: string | undefined;
}
