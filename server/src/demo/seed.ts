import type { ApprovalItem } from "@plenvaro/contracts";
import { getVerticalPack } from "@plenvaro/support-core/packs";
import { enterSampleUsage } from "@plenvaro/stand-ins/cloud";
import type { Brand, BrandAnchor } from "../assembly/brand.ts";
import type { Server } from "../assembly/server.ts";
import { cloud } from "../cloud/feature.ts";
import { connections } from "../connections/feature.ts";
import { knowledge } from "../knowledge/feature.ts";
import { mail } from "../mail/feature.ts";
import { organizations } from "../organizations/feature.ts";
import { supportBoundaries } from "../support/boundaries/feature.ts";
import type { FirstCards } from "./introduction.ts";
import type { DemoWorld } from "./world.ts";

const OWNER_EMAIL = "owner@shop.example";
const POSITION = "customer-care";
const LONGEST_WAIT_MS = 60_000;
const RETURN_POLICY = "We accept returns within 30 days of delivery. 签收后 30 天内可以退货退款。";

/** She is in time for a refund. */
const FROM_ANN = {
  from: "ann.lee@example.com",
  subject: "Return of order 1001",
  body: "Hi,\n\nthe apron of order 1001 doesn't suit me. I would like to return the order and get a refund.\n\nAnn",
};
/** She is not. */
const FROM_CLARA = {
  from: "clara.stein@example.com",
  subject: "Refund for order 1003",
  body: "Hello,\n\ncan I still return order 1003 and get my money back?\n\nClara",
};

/**
 * A small shop on its first day: its owner answers customers, and one has just written. Gives the cards that this has led
 * to.
 */
export async function seedDemo(server: Server, world: DemoWorld): Promise<FirstCards> {
  const brand = server.brands.forWorkspace(server.startup.workspace_id);
  const owner = server.startup;
  await staffSupport(brand, owner);
  await Promise.all([statePolicy(brand, owner), decideRefunds(brand, owner), linkCloud(brand, owner, world)]);
  // Finds the mailbox and the shop. Mail from before that moment is old, and starts no run.
  await (await brand.use(connections)).refresh();
  const mailbox = await brand.use(mail);
  const waiting = firstCards(brand);
  world.connectorOf(brand).receiveMail(FROM_ANN);
  await mailbox.beat();
  return waiting;
}

/** While the newcomer looks at the first cards. */
export async function letClaraWrite(server: Server, world: DemoWorld): Promise<void> {
  const brand = server.brands.forWorkspace(server.startup.workspace_id);
  world.connectorOf(brand).receiveMail(FROM_CLARA);
  await (await brand.use(mail)).beat();
}

function firstCards({ cards, server: { eventLog } }: Brand): Promise<FirstCards> {
  const { promise, resolve, reject } = Promise.withResolvers<FirstCards>();
  const timer = setTimeout(reject, LONGEST_WAIT_MS, new Error("the first customer's mail led to no cards"));
  const look = (): void => {
    const [refund] = cards.list({ kind: "staged_change" });
    const reply = cards
      .list({ kind: "outbound_draft" })
      .find(({ subject }) => subject.matter_id === refund?.subject.matter_id);
    if (refund && reply) resolve({ refund: refund.id, reply: reply.id });
  };
  // Later, since the step that writes the card may still be under way.
  const stop = eventLog.onAppend(({ type }) => {
    if (type === "approval.created") setImmediate(look);
  });
  return promise.finally(() => {
    clearTimeout(timer);
    stop();
  });
}

async function staffSupport(brand: Brand, { person_id }: BrandAnchor): Promise<void> {
  const org = await brand.use(organizations);
  const ranges = [{ kind: "brand", id: brand.id }];
  org.grantPosition({ person_id, position_id: POSITION, ranges, granted_by: person_id });
}

async function statePolicy(brand: Brand, { person_id, assignment }: BrandAnchor): Promise<void> {
  const { cardDesk } = await brand.use(knowledge);
  const actor = { workspace_id: brand.id, person_id, assignment_id: assignment.id, role_id: assignment.role_id };
  const { id } = cardDesk.propose(actor, {
    layer: "policy",
    domain: "knowledge",
    scope: [],
    sensitivity: "internal",
    subject: { type: "policy", key: "returns" },
    statement: RETURN_POLICY,
    valid: {},
  });
  cardDesk.activate(actor, id);
}

/** On the cards that any merchant gets. */
async function decideRefunds(brand: Brand, { person_id }: BrandAnchor): Promise<void> {
  const desk = await brand.use(supportBoundaries);
  const { boundaries, changeGate } = getVerticalPack("goods");
  const mentioned = changeGate.mentions.filter(({ changeKind }) => changeKind === "refund");
  const ids = [...(changeGate.governing.refund ?? []), ...mentioned.map(({ boundaryId }) => boundaryId)];
  for (const boundary of boundaries.filter(({ id }) => ids.includes(id))) {
    const card = await desk.ask(boundary, {});
    const option = boundary.options.find(({ value }) => value.days === 30) ?? boundary.options[0];
    if (card && option) await choose(brand, card, person_id, option.id);
  }
}

async function choose(brand: Brand, card: ApprovalItem, person_id: string, selected_option_id: string): Promise<void> {
  const decision_token = card.deliveries.find(({ to }) => to === person_id)?.decision_token ?? "";
  await brand.cards.decide(card.id, person_id, {
    action: "approve",
    decision_token,
    via: "workstation",
    selected_option_id,
  });
}

/** Signs in as a person would, with the code from the cloud's mail. */
async function linkCloud(brand: Brand, { person_id }: BrandAnchor, world: DemoWorld): Promise<void> {
  const { account } = (await brand.use(cloud)).desks;
  await account.sendCode(OWNER_EMAIL);
  const code = world.cloud.signIn.mails.at(-1)?.code ?? "";
  await account.logIn({ workspace_id: brand.id, person_id }, { email: OWNER_EMAIL, code, refresh: false });
  enterSampleUsage(world.cloud, brand.id);
}
