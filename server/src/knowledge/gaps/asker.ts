import { randomUUID } from "node:crypto";
import type { KnowledgeGap } from "@plenvaro/knowledge";
import { blockedMessage, routeQuestion } from "./ask-words.ts";
import { categorise, categoryNamed } from "./categories.ts";
import { dispatch, tellPerson, updateAsk } from "./dispatch.ts";
import type { GapAsk } from "./gap-asks.ts";
import type { GapContext } from "./gap-context.ts";
import { type AskRule, matchRule } from "./routes/ask-rules.ts";
import { needOf } from "./needs/need-subject.ts";

/** Takes the questions of open gaps to colleagues. */
export interface GapAsker {
  /** Gives the gap its ask, and sends it where a rule says whom to ask. Done again, it sends nothing twice. */
  take(gap: KnowledgeGap): Promise<GapAsk>;
  /** The question goes out again where the new category has another rule. */
  setCategory(gap: KnowledgeGap, text: string): Promise<GapAsk>;
  /** Replaces the rule for the same role and category, and gives the asks that it took up. */
  saveRule(rule: Pick<AskRule, "channels" | "role_id" | "category">): Promise<GapAsk[]>;
  /** Tries the blocked asks of a role again. */
  retry(role_id: string): Promise<GapAsk[]>;
  /** The asks of the open gaps. */
  open(): GapAsk[];
}

export function createGapAsker(context: GapContext): GapAsker {
  const { brand, knowledge, asks } = context;
  const open = () => knowledge.intake.gaps({ status: "open" }).flatMap(({ id }) => asks.get(id) ?? []);
  const ruleFor = (ask: GapAsk) => matchRule(asks.rules(), ask, asks.categories());

  // One at a time: the pass, a tool and a person may reach the same gap together.
  let last: Promise<unknown> = Promise.resolve();
  function inTurn<Result>(step: () => Promise<Result>): Promise<Result> {
    const result = last.then(step);
    // Its own caller hears of a failure.
    last = result.catch(() => {});
    return result;
  }

  async function askOf(gap: KnowledgeGap): Promise<GapAsk> {
    const known = asks.get(gap.id);
    if (known) return known;
    const { id: gap_id, asked_by, waiting = [] } = gap;
    // A sheet's answer is found by its question, and another customer's case may read the same.
    const question = needOf(gap)?.store === "once" ? `${gap.question}（编号 ${gap_id.slice(-6)}）` : gap.question;
    const position = asked_by.kind === "agent" ? brand.server.roles.assignments.get(asked_by.id) : undefined;
    const ask: GapAsk = {
      gap_id,
      question,
      ...(position && { role_id: position.role_id, assignment_id: position.id }),
      ...(waiting.some(({ channel }) => channel === "draft") && { context: "一封来信" }),
      state: "needs_route",
      attempts: [],
      updated_at: brand.clock.now(),
    };
    return updateAsk(context, ask, await categorise(context, gap));
  }

  /** Under the halt the ask stays as it is, and the pass comes back to one that was never sent. */
  async function sendBy(rule: AskRule, ask: GapAsk) {
    const isDue = knowledge.intake.getGap(ask.gap_id)?.status === "open" && !brand.halt.isHalted("outbound");
    return isDue ? dispatch(context, ask, rule) : { ask, failures: [] };
  }

  async function askForRoute(ask: GapAsk): Promise<GapAsk> {
    if (ask.conversation_id) return ask;
    const alike = open().find(
      ({ state, conversation_id, assignment_id, category }) =>
        state === "needs_route" && conversation_id && assignment_id === ask.assignment_id && category === ask.category,
    );
    const conversation_id = alike?.conversation_id ?? (await tellPerson(context, ask, routeQuestion(ask)));
    return conversation_id ? updateAsk(context, ask, { conversation_id }) : ask;
  }

  async function sendAgain(isMeant: (ask: GapAsk, rule: AskRule) => boolean): Promise<GapAsk[]> {
    const taken: GapAsk[] = [];
    for (const ask of open().filter(({ state }) => state !== "asking")) {
      const rule = ruleFor(ask);
      if (rule && isMeant(ask, rule)) taken.push((await sendBy(rule, ask)).ask);
    }
    return taken;
  }

  return {
    open,

    take: (gap) =>
      inTurn(async () => {
        const waiting = await askOf(gap);
        if (waiting.state !== "needs_route") return waiting;
        const rule = ruleFor(waiting);
        if (!rule) return askForRoute(waiting);
        const { ask, failures } = await sendBy(rule, waiting);
        if (ask.state === "blocked") await tellPerson(context, ask, blockedMessage(ask, failures));
        return ask;
      }),

    setCategory: (gap, text) =>
      inTurn(async () => {
        const before = await askOf(gap);
        if (text.trim() === "") return before;
        const category = categoryNamed(text, asks.categories());
        asks.addExample({ question: gap.question, category, at: brand.clock.now() });
        const ask = updateAsk(context, before, { category, category_by: "person" });
        const rule = ruleFor(ask);
        return rule && rule.id !== ask.rule_id ? (await sendBy(rule, ask)).ask : ask;
      }),

    saveRule: ({ channels, role_id, category: named }) =>
      inTurn(() => {
        const category = named === undefined ? undefined : categoryNamed(named, asks.categories());
        const saved = { id: `rule_${randomUUID()}`, channels, role_id, category, created_at: brand.clock.now() };
        asks.setRules([
          ...asks.rules().filter((rule) => rule.role_id !== role_id || rule.category !== category),
          saved,
        ]);
        return sendAgain((_ask, rule) => rule.id === saved.id);
      }),

    retry: (role_id) => inTurn(() => sendAgain((ask) => ask.state === "blocked" && ask.role_id === role_id)),
  };
}
