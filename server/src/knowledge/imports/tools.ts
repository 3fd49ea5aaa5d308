/*
 * Carries out an agent's calls to import sources, tidy the knowledge base and propose switching
 * cards on or off. Input comes from a model, so each call is checked first and refused with a
 * reason the agent can pass on. Imports become background jobs that get a short wait, tidying runs
 * at once, and a toggle only raises an approval card. Whether the person spoke in this turn, and
 * which links and files they named themselves, decides how an import is marked.
 */
import type { RunRequest, ToolCall, ToolResult } from "@plenvaro/contracts/runs";
import { cutText } from "@plenvaro/contracts/text";
import { completeLink, isLink, knownImportLinks, type LinkCompletion, tidySummary } from "@plenvaro/knowledge/imports";
import { humanTurnIn, ownTextsOf } from "../../runs/index.ts";
import { askPerson, CARD_KIND, itemsOf } from "./import-cards.ts";
import { type ImportContext, keepsKnowledge, ownerOfImports } from "./import-context.ts";
import { tidyFor } from "./import-desk.ts";
import type { LearnJob } from "./jobs.ts";
import type { KnowledgeLearner } from "./learner.ts";
import { uploadSourceNamed } from "./uploads.ts";

export type KnowledgeTools = Record<"importSource" | "tidy" | "proposeToggle", (call: ToolCall) => Promise<ToolResult>>;

const MOST_SOURCES = 20;
const MOST_TOGGLED = 50;
const SHOWN_PRODUCTS = 12;
const READING_WAIT_MS = 8000;
/**
 * Stops at Chinese punctuation, but lets ASCII marks and Chinese characters through, since both
 * can be matched as part of a link. `linksGivenIn` offers the trimmed forms.
 */
const LINK_IN_TEXT = /https?:\/\/[^\s<>"'，。；、！？（）「」《》]+/gi;

export function createKnowledgeLearnToolExecutor(context: ImportContext, learner: KnowledgeLearner): KnowledgeTools {
  const { brand, knowledge, jobs } = context;

  async function answerFor(started: LearnJob): Promise<ToolResult> {
    // The wait is bounded, so the state may be neither done nor failed. The agent is then told to
    // say that the import is under way, not that it is finished.
    const { id: batch_id, state, summary } = await jobs.settle(started, READING_WAIT_MS);
    if (state === "failed") return { status: "error", reason: summary ?? "导入没成。" };
    const next =
      state === "done" ? "把 message 照实告诉用户。" : "告诉用户已经在导入，做完结果会记在这个对话里。不要说已经入库。";
    return { status: "ok", data: { batch_id, state, ...(summary && { message: summary }), next } };
  }

  /** A colleague's upload is the person's material only where they named it. */
  function isOwnFile(name: string, request: RunRequest): boolean {
    const upload = uploadSourceNamed(knowledge, name);
    if (!upload || upload.uploaded_by === request.actor.person_id) return true;
    // The file name is looked for as a substring of what the person wrote; a source without a name
    // has to be mentioned by its id.
    return ownTextsOf(request).some((text) => text.includes(upload.filename ?? upload.id));
  }

  return {
    async importSource({ input, request }) {
      const { actor, matter_id } = request;
      const isPersonsTurn = humanTurnIn(request) !== undefined;
      if (input.retry === true) {
        // Without a matter the choice would fall on anybody's batch.
        const choice = { matter_id: matter_id ?? request.id };
        // The batch's own mark is not enough: the callback yields true only if the batch was on
        // the person's own words and this turn is a person's too.
        const retry = learner.retry(actor, choice, ({ on_own_words = false }) => isPersonsTurn && on_own_words);
        return retry.ok ? answerFor(retry.job) : { status: "error", reason: retry.message };
      }

      const [written, attachments] = [textsIn(input.urls), textsIn(input.attachments)];
      // Blank and non-string entries are gone by now, but repeats still count towards the limit:
      // 15 links and 6 files make 21 and are refused.
      const count = written.length + attachments.length;
      if (count === 0 || count > MOST_SOURCES || !written.every(isLink)) {
        return {
          status: "error",
          reason: `要给 1 到 ${MOST_SOURCES} 份资料：urls 是 http(s) 链接，attachments 是文件名。`,
        };
      }
      const given = linksGivenIn(request);
      const known = [...given, ...knownImportLinks(knowledge)];
      // Shortened links are completed from what the person wrote and from links that the knowledge
      // base already knows. One that stays incomplete refuses the whole call before any job
      // starts.
      const links = written.map((url) => completeLink(url, known));
      const short = links.find((link): link is LinkCompletion & { kind: "incomplete" } => link.kind === "incomplete");
      if (short) return { status: "error", reason: `这个链接不完整：${short.from}。请用户把完整的链接再发一次。` };

      // No incomplete link gets this far, but the check above doesn't narrow the type of the
      // array, so the case is spelled out.
      const urls = links.flatMap((link) => (link.kind === "incomplete" ? [] : link.url));
      // A link that the agent found in a mail or on a page is not the person's, whoever's turn it is.
      const on_own_words =
        isPersonsTurn &&
        urls.every((url) => given.includes(url)) &&
        attachments.every((name) => isOwnFile(name, request));
      return answerFor(learner.start(actor, { urls, attachments, matter_id, on_own_words }));
    },

    async tidy({ request }) {
      // Both refusals come before any work: first that a person asked in this turn, then that this
      // person may change the knowledge base.
      if (humanTurnIn(request) === undefined) {
        return { status: "blocked", reason: "整理知识库只在用户亲口让整理时跑（这一轮不是用户在对话里说的）。" };
      }
      if (!keepsKnowledge(context, request.actor)) {
        return { status: "blocked", reason: "整理知识库要由所有者，或者能改知识库的岗位来做。" };
      }
      const result = await tidyFor(context, request.actor);
      const { merged, renamed, cleared, conflicts } = result;
      const products = result.products.slice(0, SHOWN_PRODUCTS);
      const next = "把 message 照实告诉用户；别再列每一条（知识库面板里看得到，被合掉的标着撤下）。";
      const data = { ok: true, merged, renamed, cleared, conflicts, products, message: tidySummary(result), next };
      return { status: "ok", data };
    },

    async proposeToggle({ input: { action, ids, reason }, request: { actor, matter_id, id: run_id } }) {
      // Sorted and without repeats, so that the same wish gives the same `dedupe_key` in whatever
      // order the ids came: b, a, b becomes "a b".
      const wanted = [...new Set(textsIn(ids))].sort();
      if ((action !== "disable" && action !== "enable") || wanted.length === 0 || wanted.length > MOST_TOGGLED) {
        return { status: "error", reason: `action 是 disable 或 enable，ids 要有 1 到 ${MOST_TOGGLED} 个。` };
      }
      const reader = knowledge.access.readerOf(actor);
      const cards = wanted
        .flatMap((id) => knowledge.store.get(id, reader) ?? [])
        .filter(({ status }) => status !== "retired");
      const [first] = cards;
      // An id that the store doesn't return for this reader, or whose card is retired, counts as
      // missing. One such id refuses the whole proposal, so a card never covers fewer items than
      // were asked for.
      const missing = wanted.filter((id) => !cards.some((card) => card.id === id));
      if (!first || missing.length > 0) return { status: "error", reason: `没有这些知识：${missing.join("、")}` };

      // The actor decides only if they own or may write every card in the list. With one card
      // beyond them, the whole question goes to the person `ownerOfImports` names.
      const mayDecide = cards.every((card) => card.owner === actor.person_id || knowledge.access.mayWrite(actor, card));
      const card = await askPerson(brand, mayDecide ? actor.person_id : ownerOfImports(brand, actor), {
        kind: CARD_KIND.toggle,
        title: `${action === "disable" ? "停用" : "启用"} ${cards.length} 条知识？`,
        summary: cutText(typeof reason === "string" && reason.trim() !== "" ? reason : first.statement, 300),
        payload: { action, items: itemsOf(cards) },
        subject: { object: { type: "fact_card", id: first.id }, matter_id },
        role_id: actor.role_id,
        proposer: { kind: "agent", id: actor.assignment_id, assignment_id: actor.assignment_id },
        evidence: { source_events: [], provenance: { seen: [] }, run_id },
        dedupe_key: `${CARD_KIND.toggle}:${action}:${wanted.join(" ")}`,
      });
      const next = "告诉用户已经出了一张卡，批准以后才生效。";
      return { status: "ok", data: { approval_item_id: card.id, state: card.state, next } };
    },
  };
}

/** Each with and without the marks that may have ended its sentence. */
function linksGivenIn(request: RunRequest): string[] {
  const found = ownTextsOf(request).flatMap((text) => text.match(LINK_IN_TEXT) ?? []);
  // Three readings of each match: as found, without one closing mark, and cut at the first Chinese
  // character. "page.html)" also gives "page.html", and "page看这里" also gives "page". Wrong
  // readings do no harm, as the list is only compared with.
  return found.flatMap((link) => [link, link.replace(/[.,;:!?)]$/, ""), link.split(/\p{Script=Han}/u)[0] ?? link]);
}

function textsIn(list: unknown): string[] {
  // Anything but an array becomes an empty list, which the callers refuse by its count.
  const texts = Array.isArray(list) ? list.filter((text) => typeof text === "string") : [];
  return texts.map((text) => text.trim()).filter(Boolean);
}
