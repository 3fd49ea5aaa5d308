import type { RunRequest, RunTurn } from "@plenvaro/contracts/runs";
import { EXTERNAL_FENCE } from "@plenvaro/contracts/text";
import { answerRefund } from "./branches/refund/answer-refund.ts";
import type { Branch } from "./branch.ts";
import { messageRule } from "./branches/message-rule.ts";
import { ownerOverview } from "./branches/owner-overview.ts";
import { newSchedule, reorderedSchedule } from "./branches/schedules.ts";
import { serviceDesk } from "./branches/service-desk.ts";
import { setupRequest } from "./branches/setup-request.ts";
import { webResearch } from "./branches/web-research.ts";
import type { StubRun } from "./stub-run.ts";

/** They only read, so a schedule may ask for them too. */
const READING: readonly Branch[] = [ownerOverview, webResearch];

/** By who speaks, and in the order in which they are tried. A message from outside reaches the refund alone. */
const BRANCHES: Readonly<Record<RunTurn["by"], readonly Branch[]>> = {
  person: [serviceDesk, messageRule, reorderedSchedule, newSchedule, setupRequest, ...READING, answerRefund],
  inbound: [answerRefund],
  system: [...READING, answerRefund],
  agent: [],
};

/** What opens the brief of a schedule that is due. Its prompt follows after an empty line. */
const DUE = /^定时「[^\n]*\n\n/;

/** What the demo can play of a run. */
export function branchFor(request: RunRequest): (run: StubRun) => Promise<string> {
  const { by, text: given } = askOf(request) ?? { by: "system", text: "" };
  const text = withoutOutside(given);
  const isDue = by === "system" && DUE.test(text);
  const asked = isDue ? text.replace(DUE, "").trim() : text;
  for (const fits of BRANCHES[by]) {
    const fitting = fits(request, asked);
    if (fitting) return fitting;
  }
  if (isDue) return async () => `到点了：${asked}`;
  return async ({ options }) => noPlaybookAnswer(options.roleNameOf(request.actor.role_id));
}

/** A run that is taken up again, once what it lacked was given, is still about what the person had asked. */
function askOf({ turns }: RunRequest): RunTurn | undefined {
  const last = turns.at(-1);
  const isResumed = last?.by === "system" && last.resumes === true;
  return (isResumed && turns.findLast(({ by }) => by === "person")) || last;
}

/** What a run says that no script fits. It has called nothing. */
function noPlaybookAnswer(role: string): string {
  return [
    `演示里没有这段：「${role}」在演示里没有写好的剧本，这一次我没有动手。`,
    "我也没有出待你批的卡。这条职责真环境里能做什么、哪些还没接通，看职责页「这条职责能做什么」。",
  ].join("\n");
}

function withoutOutside(text: string): string {
  const { open, close } = EXTERNAL_FENCE;
  const [own = "", ...fenced] = text.split(open);
  return own + fenced.map((part) => part.split(close).slice(1).join("")).join("");
}
