/*
 * Grades unsent AI drafts against the replies that people sent, and distils lessons from the
 * drafts that fell short. A round builds the pairs, grades those without a stored evaluation, and
 * then learns from the evaluations still waiting. People start a round through `run` and the daily
 * sweep through `sweepIfDue`; both go through `startRound`, so one round runs at a time for a
 * brand. The outcome of a round is noted in the store, where the sweep finds the time of the last
 * one.
 */
import { ApiError } from "@plenvaro/api";
import type { ShadowQaPort, ShadowQaRunResult } from "@plenvaro/api/routes/support/shadow-qa";
import type { Actor } from "@plenvaro/contracts";
import { DAY_MS } from "@plenvaro/contracts/durations";
import {
  groupShadowFailures,
  parseShadowDistilled,
  parseShadowEval,
  type ShadowCandidate,
  shadowCandidatesFrom,
  shadowEvalPrompt,
  shadowLessonsPrompt,
} from "@plenvaro/support-core/learning";
import { getVerticalPack } from "@plenvaro/support-core/packs";
import { messageOf } from "@quorvane-ai/kiv-error";
import type { Brand } from "../../assembly/brand.ts";
import { knowledgeImports } from "../../knowledge/imports/feature.ts";
import type { StagingModel } from "../../knowledge/imports/staging-model.ts";
import { mail as mailFeature } from "../../mail/feature.ts";
import type { Mail } from "../../mail/mail.ts";
import { verticalOf } from "../judgment/vertical.ts";
import { supportLearning } from "../learning/feature.ts";
import { customerKey, openEvaluations } from "./evaluations.ts";
import { SHADOW_QA_FILE } from "./migrations.ts";
import { type ShadowPair, shadowPairs } from "./pairs.ts";
import { adoptionOfAssignments, reportToContract, shadowReport } from "./report.ts";

export interface ShadowQa extends ShadowQaPort {
  /** Runs a round once a day while a mailbox is only watched. Nothing when none was due. */
  sweepIfDue(): Promise<ShadowQaRunResult | undefined>;
  erase(address: string): number;
}

/** Each costs a call of the model. */
const MOST_PAIRS = 20;
const GRADE_TOKENS = 1000;
const LESSON_TOKENS = 4000;

export async function createShadowQa(brand: Brand): Promise<ShadowQa> {
  const evaluations = openEvaluations(brand.openStore(SHADOW_QA_FILE));
  const imports = await brand.use(knowledgeImports);
  const { learner } = await brand.use(supportLearning);
  // One signal goes into each model call of a round, so stopping the brand cuts off the call in
  // flight. The stop then waits for the round to settle, and swallows its rejection because an
  // aborted round is expected to fail.
  const stopping = new AbortController();
  let running: Promise<ShadowQaRunResult> | undefined;
  brand.onStop(async () => {
    stopping.abort();
    await running?.catch(() => undefined);
  });

  /** A brand that never had a mailbox gets no mail stores for this. */
  async function mailIfAny(): Promise<Mail | undefined> {
    const whole = brand.server.brands.forWorkspace(brand.id);
    return mailFeature.isWantedAtStart?.(whole) ? whole.use(mailFeature) : undefined;
  }

  // One watched mailbox is enough. A brand without mail counts as not watching.
  const isWatchOnly = (mail: Mail | undefined) =>
    mail?.mailboxes.mailAccounts().some(({ shadow_mode }) => shadow_mode) ?? false;

  // False when the model's answer can't be parsed. Nothing is stored then, so the pair still
  // counts as fresh in the next round.
  async function grade(model: StagingModel, pair: ShadowPair): Promise<boolean> {
    const pack = getVerticalPack(verticalOf(brand));
    const prompt = shadowEvalPrompt({ ...pair, draft: pair.draft.body }, pack);
    const options = { run_id: `shadow_qa_${pair.draft.id}`, max_output_tokens: GRADE_TOKENS, signal: stopping.signal };
    const evaluation = parseShadowEval(await model.complete(prompt, options), pack);
    if (!evaluation) return false;
    // The draft's id is also the evaluation's id, which is how a round knows what it has graded.
    // An adoptable draft has nothing to teach and is stored as learned from the start.
    evaluations.add({
      ...evaluation,
      id: pair.draft.id,
      at: brand.clock.now(),
      is_learned: evaluation.verdict === "adoptable",
      customer: customerKey(pair.customer),
    });
    return true;
  }

  /** What too few drafts lacked waits for more of its kind. */
  async function learn(actor: Actor, model: StagingModel, pairs: readonly ShadowPair[]): Promise<number> {
    // Takes all pairs, not just the fresh ones: an evaluation from an earlier round needs the text
    // of its mails again.
    const pairOf = new Map(pairs.map((pair) => [pair.draft.id, pair]));
    const waiting = evaluations.toLearn();
    // Their mails are too old by now, or were erased.
    evaluations.markLearned(waiting.filter(({ id }) => !pairOf.has(id)));
    const failures = waiting.flatMap((evaluation) => {
      const pair = pairOf.get(evaluation.id);
      return pair ? { ...pair, draft: pair.draft.body, intentCategory: evaluation.intentCategory, evaluation } : [];
    });
    const groups = groupShadowFailures(failures);
    // Shared by all groups of this round, as context for each batch of candidates.
    const seen = new Set<string>();
    const learned: ShadowCandidate[] = [];
    for (const group of groups) {
      const ids = group.items.map(({ evaluation }) => evaluation.id);
      const options = { run_id: `shadow_qa_${ids[0]}`, max_output_tokens: LESSON_TOKENS, signal: stopping.signal };
      const items = parseShadowDistilled(await model.complete(shadowLessonsPrompt(group), options));
      const context = { seen, ref: `shadow:${ids.join(",")}`, at: brand.clock.now(), intent: group.intent };
      learned.push(...shadowCandidatesFrom(items, context));
    }
    // Only now: after a crash before this, landing them again adds nothing.
    const { landed } = await learner.landShadow(actor, learned);
    // Marks just what was in a group. Evaluations that the grouping left out stay waiting, and
    // come back in a later round.
    evaluations.markLearned(groups.flatMap(({ items }) => items.map(({ evaluation }) => evaluation)));
    return landed;
  }

  async function round(actor: Actor, model: StagingModel, mail: Mail | undefined): Promise<ShadowQaRunResult> {
    const pairs = mail ? shadowPairs(brand, mail) : [];
    const fresh = pairs.filter(({ draft }) => !evaluations.has(draft.id));
    const result: ShadowQaRunResult = { at: brand.clock.now(), graded: 0, remaining: fresh.length, learned: 0 };
    try {
      // One call after another, at most 20. With 25 fresh pairs and 18 readable answers, graded is
      // 18 and remaining ends at 7, which includes the two that couldn't be read.
      for (const pair of fresh.slice(0, MOST_PAIRS)) result.graded += Number(await grade(model, pair));
      result.learned = await learn(actor, model, pairs);
    } catch (error) {
      // A stop is no problem to record: it leaves here, before noteRun, so an aborted round
      // doesn't count as the last run.
      stopping.signal.throwIfAborted();
      // What was graded stays, and the next round goes on from there.
      result.problem = messageOf(error);
    }
    result.remaining -= result.graded;
    // A round that failed is noted too, so the sweep waits out the day after it as well. Its time
    // is the start of the round.
    evaluations.noteRun(result);
    return result;
  }

  /** Whoever asks during a round gets its result. */
  function startRound(actor: Actor, model: StagingModel, mail: Mail | undefined): Promise<ShadowQaRunResult> {
    // There is no await between the check and the assignment, so two callers can't both start a
    // round. A caller who joins has their own actor, model and mail ignored. Clearing the field at
    // the end, also after a failure, lets the next round start.
    running ??= round(actor, model, mail).finally(() => (running = undefined));
    return running;
  }

  return {
    async status() {
      const last_run = evaluations.lastRun();
      const adoption = adoptionOfAssignments(brand.server.roles.assignments.listByWorkspace(brand.id));
      return {
        report: reportToContract(shadowReport(evaluations.byIntent(), adoption)),
        recent: evaluations.recent().map(({ id, verdict, intentCategory, reasoningZh, at }) => ({
          id,
          verdict,
          intent_category: intentCategory,
          reasoning_zh: reasoningZh,
          at,
        })),
        ...(last_run && { last_run }),
        model_ready: (await imports.model()) !== undefined,
        shadow_mailbox: isWatchOnly(await mailIfAny()),
      };
    },

    async run(actor) {
      const model = await imports.model();
      if (!model) throw new ApiError("conflict", "还没有能用的模型。先在设置里接上一个，再来比对。");
      const result = await startRound(actor, model, await mailIfAny());
      // Fails only if nothing was graded. A round that broke off after some grades returns
      // normally, with the problem in its result.
      if (result.problem !== undefined && result.graded === 0) {
        throw new ApiError("provider_unavailable", `这一轮没比成：${result.problem}`);
      }
      return result;
    },

    async sweepIfDue() {
      const [last, now] = [evaluations.lastRun(), Date.parse(brand.clock.now())];
      // Comes before the mail and the model are looked up, so a sweep on most beats ends here.
      if (last && now - Date.parse(last.at) < DAY_MS) return undefined;
      const [mail, model, anchor] = [await mailIfAny(), await imports.model(), brand.anchor()];
      if (!isWatchOnly(mail) || !model || !anchor || brand.halt.isHalted("model")) return undefined;
      // No person asked for this round, so it runs in the name of the brand's anchor.
      return startRound({ workspace_id: brand.id, person_id: anchor.person_id }, model, mail);
    },

    erase: evaluations.erase,
  };
}
