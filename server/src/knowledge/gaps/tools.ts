/*
 * Carries out the model's calls to note a question, try a channel or save a rule. Channels pass
 * two checks before anything is done with them: they must be well formed, and the person must have
 * given them in their own messages. The asker then takes the question, retries or stores the rule,
 * and its asks come back as lines that the model can pass on. Refusals are returned as results
 * with a reason the model can act on.
 */
import { maskSensitive } from "@plenvaro/contracts";
import { singleSpaced, textOf } from "@plenvaro/contracts/lenient";
import type { RunRequest, ToolCall, ToolResult } from "@plenvaro/contracts/runs";
import { cutText } from "@plenvaro/contracts/text";
import { humanTurnIn, ownTextsOf } from "../../runs/index.ts";
import { askLine } from "./ask-words.ts";
import type { GapAsker } from "./asker.ts";
import { feishuOf, sheetOf } from "./dispatch.ts";
import type { GapAsk } from "./gap-asks.ts";
import type { GapContext } from "./gap-context.ts";
import { type AskChannel, channelLabel, channelOf } from "./routes/ask-rules.ts";
import { plainName } from "./routes/feishu.ts";

export type GapTools = Record<"noteGap" | "tryRoute" | "saveRoute", (call: ToolCall) => Promise<ToolResult>>;

const MOST_QUESTION_CHARS = 300;
const MOST_CHANNELS = 5;
const BAD_CHANNEL: ToolResult = {
  status: "error",
  reason: "渠道没写对：sheet 要有 url，feishu_dm 和 feishu_group 要有 name。",
};
const NOT_THEIRS: ToolResult = {
  status: "blocked",
  reason: "提问渠道只认用户在对话里亲口说的：群名、链接、邮箱或手机号都要是他给的。先问他。",
};

export function createGapTools(context: GapContext, asker: GapAsker): GapTools {
  const { brand, knowledge } = context;
  const lineOf = (ask: GapAsk): string => askLine(ask, { reddit: false, isKnown: false });

  return {
    async noteGap({ input, request: { actor, id: run_id } }) {
      // Masking comes before the cut at 300 characters. The other way round, a number cut in half
      // might no longer be recognised and would stay readable.
      const question = cutText(singleSpaced(maskSensitive(textOf(input.question)).text), MOST_QUESTION_CHARS);
      if (question === "") return { status: "error", reason: "question 要写上是什么问题。" };
      const asked_by = { kind: "agent", id: actor.assignment_id } as const;
      const gap = knowledge.intake.openGap({
        question,
        subject: { type: "question", key: "general" },
        asked_by,
        run_id,
      });
      // The gap is opened first because the asker works on the stored gap, and the result carries
      // its id.
      const ask = await asker.take(gap);
      const next = "照 message 说现在的情况。还没有答案，不要编。";
      return { status: "ok", data: { gap_id: gap.id, state: ask.state, message: lineOf(ask), next } };
    },

    /** It only looks the channel up. What goes out afterwards goes by rules that were saved before. */
    async tryRoute({ input, request }) {
      const channel = proposedChannel(input.channel);
      if (!channel) return BAD_CHANNEL;
      if (!isPersonsOwn(request, [channel])) return NOT_THEIRS;
      const found = await (channel.kind === "sheet"
        ? sheetOf(context, channel.url)
        : feishuOf(context).resolve(channel));
      // A channel that can't be reached is still an "ok" call: the failure's cause and fix go to
      // the model, which is told to pass them on. Nothing is asked again in that case.
      if (!found.ok) return { status: "ok", data: { ...found, next: "把哪里不通和接通办法照实告诉用户。" } };
      const asked_again = (await asker.retry(request.actor.role_id)).map(lineOf);
      return { status: "ok", data: { ok: true, channel: channelLabel(channel), asked_again } };
    },

    async saveRoute({ input, request }) {
      const given = Array.isArray(input.channels) ? input.channels : [];
      const channels = given.flatMap((one) => proposedChannel(one) ?? []);
      // One malformed channel refuses the whole list, so a rule is never saved with part of what
      // the person named. An input that is no array counts as empty and ends here too.
      if (channels.length === 0 || channels.length !== given.length || given.length > MOST_CHANNELS) return BAD_CHANNEL;
      if (!isPersonsOwn(request, channels)) return NOT_THEIRS;
      const { actor } = request;
      const isForAll = input.all_roles === true;
      // A rule for all roles changes where other roles' questions go, so it takes the anchor
      // person or a role that may keep the knowledge. Otherwise the rule is bound to the caller's
      // own role.
      if (isForAll && actor.person_id !== brand.anchor()?.person_id && !knowledge.access.isKeeper(actor)) {
        return { status: "blocked", reason: "给所有岗位定渠道，要由所有者或者能改知识库的岗位来做。" };
      }
      const category = textOf(input.category).trim() || undefined;
      const asked = await asker.saveRule({ channels, category, role_id: isForAll ? undefined : actor.role_id });
      // Appended after the save, so a save that throws leaves no event. The payload names the
      // kinds of channel, without links, names or numbers.
      brand.events.append({
        type: "knowledge.ask_route.saved",
        actor: { kind: "person", id: actor.person_id },
        payload: { run_id: request.id, channels: channels.map(({ kind }) => kind) },
      });
      return { status: "ok", data: { saved: channels.map(channelLabel), asked: asked.map(lineOf) } };
    },
  };
}

/** An id that the model brings along would send the question to somebody else than the person named. */
function proposedChannel(value: unknown): AskChannel | undefined {
  const channel = channelOf(value);
  // The second pass through `channelOf` rebuilds the channel without the blanked ids, so the
  // lookup has to find them from the name, email or mobile.
  return channel && channelOf({ ...channel, open_id: undefined, chat_id: undefined });
}

/** It is the person's turn, and all that decides who gets the questions stands in their own messages. */
function isPersonsOwn(request: RunRequest, channels: readonly AskChannel[]): boolean {
  if (humanTurnIn(request) === undefined) return false;
  const said = ownTextsOf(request).join("\n");
  // Nothing but punctuation would stand in every text.
  const isSaid = (words: string): boolean => plainName(words) !== "" && plainName(said).includes(plainName(words));
  return channels.every((channel) => {
    if (channel.kind === "sheet") return said.includes(channel.url);
    if (channel.kind === "feishu_group") return isSaid(channel.name);
    const { name, email, mobile } = channel;
    // With an email or a mobile the name is not checked, because those decide who is found. If
    // both are given, both must have been said.
    if (!email && !mobile) return isSaid(name);
    // `isSaid` ignores blanks and hyphens, so "138-1234" is found where the person wrote "138
    // 1234". An email is compared without case only.
    return (!email || said.toLowerCase().includes(email.toLowerCase())) && (!mobile || isSaid(mobile));
  });
}
