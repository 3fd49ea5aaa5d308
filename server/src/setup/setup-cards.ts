import { type ApprovalItem, type DecisionInput, isApprovedApproval, isOpenApproval } from "@plenvaro/contracts";
import { membersOf, textOf } from "@plenvaro/contracts/cards";
import type { Brand } from "../assembly/brand.ts";
import type { RunBlocked, SetupAnswer } from "../runs/ending/blocked-run.ts";
import { accessHostOf, mayDecideSetup, whoCan } from "./access.ts";
import { alternativeFor, askConnections, draftTarget, issueTarget, type SetupContext } from "./asking.ts";
import { setupPayloadOf, type SetupPayload } from "./card-forms.ts";
import { CardRecords } from "./card-records.ts";
import { SETUP_FILE } from "./names.ts";
import { type ResearchCache, textsIn } from "./research.ts";
import { reissue, resumeMatters, tellMatters } from "./resuming.ts";
import { missingOf, saveDecision } from "./saving.ts";
import { SetupCardError, type SetupTarget } from "./setup-target.ts";
import { type CardRecord, researchCacheIn, SETUP_FORM } from "./state.ts";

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
    if (!verdict.ok) {
      const smaller = alternativeFor(this.context, target, person_id);
      return smaller ? [`整张「${smaller.name}」`] : verdict.who;
    }
    const rules = verdict.denied?.map((key) => target.access?.fields?.[key]);
    return rules ? whoCan(host, rules) : [];
  }

  /** At most one card, and connections before settings. */
  async onRunBlocked(blocked: RunBlocked): Promise<SetupAnswer> {
    const { run_id, matter_id, actor, block, needs, targets, asked = {} } = blocked;
    const { why, suggestions, reasons, changes } = asked;
    const ask = { actor, matter_id, run_id, why: textOf(why) };
    if (needs.length > 0) {
      const isReauth = block.reason === "missing_credential";
      const item = await this.inTurn(() => askConnections(this.context, ask, needs, isReauth));
      if (item) return { item, attach: true };
    }
    for (const id of targets) {
      // Decisions don't wait for what is searched meanwhile.
      const draft = await draftTarget(this.context, id, {
        ...ask,
        suggestions: textsIn(membersOf(suggestions)[id]),
        reasons: textsIn(membersOf(reasons)[id]),
        isChange: Array.isArray(changes) && changes.includes(id),
      });
      const item = draft && (await this.inTurn(() => issueTarget(this.context, draft)));
      if (item) return { item, attach: true };
    }
    return {};
  }

  /** What a person can't save leaves the card open, with the reason as the answer. */
  async approve(
    id: string,
    by: string,
    { action, decision_token, edited_payload }: DecisionInput,
    decide: () => Promise<ApprovalItem>,
  ): Promise<ApprovalItem> {
    try {
      return await this.inTurn(async () => {
        // Read only now: somebody else may have decided it while this waited.
        const card = this.context.brand.cards.require(id);
        const isTheirs = card.deliveries.some(
          (delivery) => delivery.to === by && delivery.decision_token === decision_token && delivery.status === "sent",
        );
        const isComplete = action === "approve" || edited_payload !== undefined;
        // The bus says what is wrong with any other decision.
        if (isOpenApproval(card) && isTheirs && isComplete) {
          await saveDecision(this.context, setupPayloadOf(card), by, membersOf(edited_payload).values);
        }
        return decide();
      });
    } finally {
      await this.tend();
    }
  }

  /** Resumes what waited for settings that are there by now, and asks somebody else where a card's person can't decide. */
  tend(): Promise<void> {
    const { brand, records } = this.context;
    return this.inTurn(async () => {
      for (const [id, record] of records.waiting()) {
        // One setting that can't be looked at holds up no other card, and no decision.
        await this.settle(id, record).catch((error: unknown) =>
          brand.server.report(`tending the setup card ${id}`, error),
        );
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
      records.setDone(card_id, true);
      await tellMatters(this.context, record.waiting, `「${card.title}」这张卡没有办，这件事先停在这里。`);
    });
  }

  /** After a person took back that they refused or deferred a card. */
  onReopened(card_id: string): Promise<void> {
    this.context.records.setDone(card_id, false);
    return this.tend();
  }

  private async settle(id: string, record: CardRecord): Promise<void> {
    const { brand, records } = this.context;
    const card = brand.cards.get(id);
    const payload = card && setupPayloadOf(card);
    if (!card || !payload) return records.finish(id);
    const isWaiting = isOpenApproval(card) || card.state === "deferred";
    if (isApprovedApproval(card) || (isWaiting && (await this.isMet(payload)))) {
      await resumeMatters(this.context, card, payload, record);
    } else if (isWaiting && !this.isReachable(card, payload)) await reissue(this.context, card, payload, record);
  }

  private async isMet(payload: SetupPayload): Promise<boolean> {
    if (payload.form === "connect_request") return (await missingOf(this.context, payload.needs)).length === 0;
    // What a change asks for was satisfied before, so only a decision settles it.
    return !payload.change && (await this.target(payload.target)?.satisfied()) === true;
  }

  /** Whether anybody who has the card can still do what it asks. */
  private isReachable({ routing }: ApprovalItem, payload: SetupPayload): boolean {
    const { host } = this.context;
    const target = payload.form === "setup" ? this.target(payload.target) : undefined;
    const canSettle = (person: string): boolean =>
      payload.form === "setup" ? !target || mayDecideSetup(host, target, person).ok : host.holdsOwnerWrite(person);
    return routing.recipients.some(({ person }) => host.mayDecide(person) && canSettle(person));
  }

  private inTurn<Result>(step: () => Promise<Result>): Promise<Result> {
    const turn = this.latest.then(step);
    // Whoever asked for the step gets its failure.
    this.latest = turn.catch(() => undefined);
    return turn;
  }
}
