import { type ApprovalItem, type DecisionInput, isApprovedApproval, isOpenApproval } from "@plenvaro/contracts";
import { membersOf, textOf } from "@plenvaro/contracts/cards";
import type { Brand } from "../assembly/brand.ts";
import type { RunBlocked, SetupAnswer } from "../runs/ending/blocked-run.ts";
import { accessHostOf, mayDecideSetup, whoCan } from "./access.ts";
import { askConnections, askTarget, type SetupContext } from "./asking.ts";
import { setupPayloadOf, type SetupPayload } from "./card-forms.ts";
import { CardRecords } from "./card-records.ts";
import { SETUP_FILE } from "./names.ts";
import { type ResearchCache, textsIn } from "./research.ts";
import { reissue, resumeMatters, tellMatters } from "./resuming.ts";
import { missingOf, saveDecision } from "./saving.ts";
import { SetupCardError, type SetupTarget } from "./setup-target.ts";
import { researchCacheIn, SETUP_FORM } from "./state.ts";

/**
 * The settings that runs of one brand can lack, and the cards on which people fill them in:
 *
 * 1. A run ends blocked, and one card asks whoever can help (`asking.ts`). Further matters join it.
 * 2. What a person approves is saved before the card is decided (`saving.ts`).
 * 3. The matters that waited go on (`resuming.ts`), also when the setting was made somewhere else.
 */
export class SetupCards {
  readonly brand: Brand;
  readonly researchCache: ResearchCache;
  private readonly context: SetupContext;
  private readonly targets = new Map<string, SetupTarget>();
  /** One thing at a time, so that two runs don't raise two cards, and no matter is resumed twice. */
  private latest: Promise<unknown> = Promise.resolve();

  constructor(brand: Brand) {
    const file = brand.openJsonFile(SETUP_FILE, SETUP_FORM);
    this.brand = brand;
    this.researchCache = researchCacheIn(file, () => brand.clock.now());
    this.context = {
      brand,
      host: accessHostOf(brand),
      records: new CardRecords(brand, file),
      researchCache: this.researchCache,
      target: (id) => this.targets.get(id),
    };
  }

  /** Gives a function that takes it back. */
  registerTarget(target: SetupTarget): () => void {
    if (this.targets.has(target.id)) throw new SetupCardError("invalid_input", `设置目标重复登记：${target.id}`);
    this.targets.set(target.id, target);
    return () => {
      if (this.targets.get(target.id) === target) this.targets.delete(target.id);
    };
  }

  all(): SetupTarget[] {
    return [...this.targets.values()];
  }

  target(id: string): SetupTarget | undefined {
    return this.targets.get(id);
  }

  /** Who else could set it, when this person can't: in part, or at all. */
  whoCan(target: SetupTarget, person_id: string): string[] {
    const { host } = this.context;
    const verdict = mayDecideSetup(host, target, person_id);
    if (!verdict.ok) return verdict.who;
    const rules = verdict.denied?.map((key) => target.access?.fields?.[key]);
    return rules ? whoCan(host, rules) : [];
  }

  /** At most one card, and connections before settings. */
  onRunBlocked({ run_id, matter_id, actor, block, needs, targets, asked = {} }: RunBlocked): Promise<SetupAnswer> {
    const { why, suggestions, reasons, changes } = asked;
    const ask = { actor, matter_id, run_id, why: textOf(why) };
    return this.inTurn(async () => {
      if (needs.length > 0) {
        const item = await askConnections(this.context, ask, needs, block.reason === "missing_credential");
        if (item) return { item, attach: true };
      }
      for (const id of targets) {
        const item = await askTarget(this.context, id, {
          ...ask,
          suggestions: textsIn(membersOf(suggestions)[id]),
          reasons: textsIn(membersOf(reasons)[id]),
          isChange: Array.isArray(changes) && changes.includes(id),
        });
        if (item) return { item, attach: true };
      }
      return {};
    });
  }

  /** What a person can't save leaves the card open, with the reason as the answer. */
  async approve(
    card: ApprovalItem,
    by: string,
    { decision_token, edited_payload }: DecisionInput,
    decide: () => Promise<ApprovalItem>,
  ): Promise<ApprovalItem> {
    const isTheirs = card.deliveries.some(
      (delivery) => delivery.to === by && delivery.decision_token === decision_token && delivery.status === "sent",
    );
    // The bus says what is wrong with such a decision.
    if (!isOpenApproval(card) || !isTheirs) return decide();
    const decided = await this.inTurn(async () => {
      await saveDecision(this.context, setupPayloadOf(card), by, membersOf(edited_payload).values);
      return decide();
    });
    await this.tend();
    return decided;
  }

  /** Resumes what waited for settings that are there by now, and asks somebody else where a card's person can't decide. */
  tend(): Promise<void> {
    return this.inTurn(async () => {
      const { brand, records } = this.context;
      for (const [id, record] of records.waiting()) {
        const card = brand.cards.get(id);
        const payload = card && setupPayloadOf(card);
        const isWaiting = card && (isOpenApproval(card) || card.state === "deferred");
        if (!card || !payload) records.finish(id);
        else if (isApprovedApproval(card) || (isWaiting && (await this.isMet(payload)))) {
          await resumeMatters(this.context, card, payload, record);
        } else if (isWaiting && !this.isReachable(card, payload)) await reissue(this.context, card, payload, record);
      }
    });
  }

  /** After a card was decided or has ended otherwise. */
  async onClosed(card_id: string): Promise<void> {
    const { brand, records } = this.context;
    const card = brand.cards.get(card_id);
    if (!card || records.get(card_id)?.done !== false || isOpenApproval(card) || card.state === "deferred") return;
    if (isApprovedApproval(card)) return this.tend();
    await this.inTurn(async () => {
      const record = records.get(card_id);
      if (!record || record.done) return;
      records.finish(card_id);
      await tellMatters(this.context, record.waiting, `「${card.title}」这张卡没有办，这件事先停在这里。`);
    });
  }

  private async isMet(payload: SetupPayload): Promise<boolean> {
    if (payload.form === "connect_request") return (await missingOf(this.context, payload.needs)).length === 0;
    // What a change asks for was satisfied before, so only a decision settles it.
    return !payload.change && (await this.target(payload.target)?.satisfied()) === true;
  }

  /** Whether anybody who has the card can still decide it. */
  private isReachable({ routing }: ApprovalItem, payload: SetupPayload): boolean {
    const { host } = this.context;
    const target = payload.form === "setup" ? this.target(payload.target) : undefined;
    return routing.recipients.some(
      ({ person }) => host.mayDecide(person) && (!target || mayDecideSetup(host, target, person).ok),
    );
  }

  private inTurn<Result>(step: () => Promise<Result>): Promise<Result> {
    const turn = this.latest.then(step);
    // Whoever asked for the step gets its failure.
    this.latest = turn.catch(() => undefined);
    return turn;
  }
}
