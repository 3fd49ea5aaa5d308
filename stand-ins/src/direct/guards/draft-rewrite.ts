import type { RunEvent } from "@plenvaro/contracts/runs";
import { CHANNEL_GUARD_STEP } from "../progress-steps.ts";

export const DRAFT_NOT_CREATED = "draft_not_created：草稿没建成，没有出卡，也没有发出任何东西。";

const LINK = /(?:https?:\/\/|\bwww\.)[!-~]+/gi;
const MAIL_ADDRESS = /(?<![\w.+-])[\w.+-]+@[\w-]+(?:\.[\w-]+)+/g;
const MARKUP = /<\/?[a-z][^<>]*>/gi;
const EMOJI = /\p{RGI_Emoji}/gv;

/** `rewrite` is the channel guard's text. Its second line is a short note. */
export type DraftAnswer = { approval_item_id: string; direct?: string } | { rewrite: string } | undefined;

export type DraftOutcome =
  | { kind: "rewrite"; text: string }
  | { kind: "not_created"; reason: string }
  | { kind: "created"; approval_item_id: string; direct?: string };

export interface DraftRewriteLoop {
  readonly handedBack: number;
  submit<Draft extends { body: string }>(
    create: (draft: Draft) => Promise<DraftAnswer>,
    draft: Draft,
  ): Promise<DraftOutcome>;
}

/** The first draft of a run that its channel refuses goes back to the model. Later ones are mended once, by rule. */
export function createDraftRewriteLoop(sink: (event: RunEvent) => void): DraftRewriteLoop {
  let handedBack = 0;
  return {
    get handedBack() {
      return handedBack;
    },
    async submit(create, draft) {
      const answer = await create(draft);
      if (!answer || !("rewrite" in answer)) return outcomeOf(answer);
      sink({ type: "progress", step: CHANNEL_GUARD_STEP, note: answer.rewrite.split("\n")[1] ?? "" });
      if (handedBack > 0) return outcomeOf(await create({ ...draft, body: rewriteForChannelGuard(draft.body) }));
      handedBack += 1;
      return { kind: "rewrite", text: draftRewriteText(answer.rewrite) };
    },
  };
}

function outcomeOf(answer: DraftAnswer): DraftOutcome {
  if (!answer) return { kind: "not_created", reason: DRAFT_NOT_CREATED };
  if ("rewrite" in answer)
    return { kind: "not_created", reason: `${DRAFT_NOT_CREATED}\n没过的原因：${answer.rewrite}` };
  return { kind: "created", ...answer };
}

function draftRewriteText(rewrite: string): string {
  return `channel_guard：这份草稿不合这个渠道的规矩，没有出卡。\n${rewrite}\n下一步：照上面改写正文，再交一次。`;
}

/** Takes out what channels with rules of their own forbid. It adds no word. */
function rewriteForChannelGuard(body: string): string {
  return [MARKUP, LINK, MAIL_ADDRESS, EMOJI]
    .reduce((text, forbidden) => text.replace(forbidden, ""), body)
    .replace(/ {2,}/g, " ")
    .trim();
}
