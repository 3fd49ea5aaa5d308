/*
 * Answers questions about who does what and what is connected from the listing tools that the run
 * may call. The plan is the list of those tools, so the text decides only whether the branch fits,
 * not which tool is called. The calls go one after another and each result is worded by itself, so
 * a failure in one still leaves the other's part in the answer.
 */
import { recordOf, recordsOf, textOf, textsOf } from "@plenvaro/contracts/lenient";
import type { RunRequest } from "@plenvaro/contracts/runs";
import { anyOf } from "@plenvaro/contracts/text";
import { branch } from "../branch.ts";
import { type Answer, callTool, mayCall, stuckAt } from "../stub-run.ts";

const OWNER_POSITIONS_TOOL = "list_positions";
const OWNER_CONNECTIONS_TOOL = "list_connections";

const MENTIONS = anyOf(
  /岗位|职责|分工|团队|谁在(?:做|管)|谁负责|人手|连接|连上了|接通/,
  /\b(?:positions?|who does what|team|connections?)\b/,
);

/** Who does what, and what is connected. Only owners are given these tools. */
export const ownerOverview = branch(ownerBranch, async (run, tools) => {
  const parts: string[] = [];
  for (const tool of tools) {
    const answer = await callTool(run, tool, {});
    parts.push(tool === OWNER_POSITIONS_TOOL ? positionsIn(answer) : connectionsIn(answer));
  }
  return parts.join("\n\n");
});

function ownerBranch(request: RunRequest, text: string): string[] | undefined {
  // One permitted tool is enough. The order here is also the order of the parts in the answer.
  const tools = [OWNER_POSITIONS_TOOL, OWNER_CONNECTIONS_TOOL].filter((tool) => mayCall(request, tool));
  return tools.length > 0 && MENTIONS.test(text) ? tools : undefined;
}

function positionsIn({ data, failed }: Answer): string {
  if (failed !== undefined) return stuckAt(failed);
  const lines = recordsOf(recordOf(data).positions).map(({ name, duties, holders }) => {
    const people = recordsOf(holders).map((holder) => textOf(holder.name));
    // An empty join is falsy, so a position without holders shows 还没人.
    return `- ${textOf(name)}（${textsOf(duties).join("、")}）：${people.join("、") || "还没人"}`;
  });
  return ["岗位：", ...lines].join("\n");
}

function connectionsIn({ data, failed }: Answer): string {
  if (failed !== undefined) return stuckAt(failed);
  const { connected, missing } = recordOf(data);
  const namesOf = (rows: unknown): string =>
    recordsOf(rows)
      .map(({ name }) => textOf(name))
      .join("、") || "没有";
  return `连上的：${namesOf(connected)}。\n在用的职责还缺的：${namesOf(missing)}。`;
}
