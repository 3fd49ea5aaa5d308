/*
 * Builds the two forms of setup card, one for connections and one for a setting, and reads their
 * payloads back. targetCard and connectCard write the title, the summary and the dedupe key;
 * cardOf adds what both share, with the card addressed to its receiver and the asking assignment
 * as proposer. setupPayloadOf goes the other way and gives a payload told apart by its form, or
 * undefined for anything else.
 */
import type { ApprovalInput, ApprovalItem, JsonObject } from "@plenvaro/contracts";
import { recordOf, recordsOf, textOf } from "@plenvaro/contracts/lenient";
import { addressedToHolder } from "../schedule/index.ts";
import { SETUP_CARD } from "./names.ts";
import type { SetupField, SetupTarget } from "./setup-target.ts";

/** A connection that a run lacks. */
export interface ConnectionNeed {
  service: string;
  label: string;
  /** It is there, and its credential isn't. */
  state?: "reauth";
}

export type SetupPayload =
  | { form: "connect_request"; needs: ConnectionNeed[]; why: string }
  | { form: "setup"; target: string; why: string; fields: SetupField[]; change: boolean };

interface Asker {
  /** Who gets the card. */
  person_id: string;
  role_id: string;
  /** Whose run asks. */
  assignment_id: string;
  matter_id: string;
  run_id: string;
}

/** Nothing for a card of another kind. What it gives was stored by this feature, and no decision can change it. */
export function setupPayloadOf({ kind, payload }: Pick<ApprovalItem, "kind" | "payload">): SetupPayload | undefined {
  if (kind !== SETUP_CARD) return undefined;
  const { form, needs, target, why, fields, change } = recordOf(payload);
  if (form === "connect_request") {
    return { form, needs: recordsOf(needs) as unknown as ConnectionNeed[], why: textOf(why) };
  }
  if (form !== "setup") return undefined;
  const stored = recordsOf(fields) as unknown as SetupField[];
  // Only a stored true makes it a change; a missing value reads as false.
  return { form, target: textOf(target), why: textOf(why), fields: stored, change: change === true };
}

export function targetCard(
  asker: Asker,
  target: Pick<SetupTarget, "id" | "name">,
  payload: Extract<SetupPayload, { form: "setup" }> & { research_note?: string | undefined },
): Omit<ApprovalInput, "workspace_id"> {
  const { fields, change } = payload;
  // The dedupe key holds the target's id alone, so a first ask and a change of the same setting
  // share one key.
  return cardOf(asker, {
    title: change ? `要改「${target.name}」` : `还缺「${target.name}」`,
    summary: [payload.why, ...fields.map(fieldLine)].filter(Boolean).join("\n"),
    payload: { ...payload, fields: fields.map((field) => ({ ...field })) } as unknown as JsonObject,
    dedupe_key: `${SETUP_CARD}:${target.id}`,
  });
}

export function connectCard(
  asker: Asker,
  payload: Extract<SetupPayload, { form: "connect_request" }>,
): Omit<ApprovalInput, "workspace_id"> {
  const names = payload.needs.map(({ label }) => label).join("、");
  // A single need that isn't a reauth makes the whole card an ordinary connect card.
  const isReauth = payload.needs.every(({ state }) => state === "reauth");
  // The services are sorted for the key, so needs for b and a give the same "connect:a,b" as needs
  // for a and b. map() makes a new array, which keeps the payload's own order.
  return cardOf(asker, {
    title: isReauth ? `${names}要重新授权` : `要先连上${names}`,
    summary: [payload.why, "到「连接」页连上，等着的事会自动接着做。"].filter(Boolean).join("\n"),
    payload: { ...payload } as unknown as JsonObject,
    dedupe_key: `${SETUP_CARD}:connect:${payload.needs
      .map(({ service }) => service)
      .sort()
      .join(",")}`,
  });
}

function cardOf(
  { person_id, role_id, assignment_id, matter_id, run_id }: Asker,
  card: Pick<ApprovalInput, "title" | "summary" | "payload" | "dedupe_key">,
): Omit<ApprovalInput, "workspace_id"> {
  // The evidence is taken out so that run_id can be added to it below; spread with the rest, it
  // would be replaced as a whole.
  const { evidence, ...addressed } = addressedToHolder(person_id);
  return {
    ...addressed,
    ...card,
    kind: SETUP_CARD,
    role_id,
    proposer: { kind: "agent", id: assignment_id, assignment_id },
    subject: { object: { type: "matter", id: matter_id }, matter_id },
    evidence: { ...evidence, run_id },
  };
}

function fieldLine({ label, suggested, current }: SetupField): string {
  // A current value, even an empty one, marks a change: current "" with suggested "x" is shown as
  // "（空） → x".
  if (current !== undefined) return `${label}：${current || "（空）"} → ${suggested || "（空）"}`;
  return suggested ? `${label}：${suggested}` : `${label}：请填`;
}
