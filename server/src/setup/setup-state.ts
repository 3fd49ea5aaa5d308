import type { ContextItem } from "@plenvaro/contracts/runs";
import { baseRoleId } from "@plenvaro/contracts/team";
import { EXTERNAL_FENCE } from "@plenvaro/contracts/text";
import type { SetupTarget } from "./setup-target.ts";

/** What holds now of the settings that a role works with, so that its runs neither guess nor ask for them. */
export async function setupStateFor(targets: readonly SetupTarget[], role_id: string): Promise<ContextItem[]> {
  const ofRole = targets.filter(({ roles }) => roles?.includes(baseRoleId(role_id)));
  // A run goes on without what can't be looked up now.
  const states = await Promise.all(ofRole.map((target) => lineOf(target).catch(() => undefined)));
  const lines = states.filter((line) => line !== undefined);
  // Some of it was read off the brand's website.
  const content = EXTERNAL_FENCE.fencePayload(lines.join("\n"));
  return lines.length === 0 ? [] : [{ id: "setup_state", kind: "settings", content }];
}

/** Nothing for a setting that the brand has no use for. */
async function lineOf(target: SetupTarget): Promise<string | undefined> {
  const { id, name } = target;
  if (!(await target.satisfied())) return `${name}（${id}）：还没设`;
  const values = (await target.fields()).flatMap(({ label, suggested }) => (suggested ? `${label}：${suggested}` : []));
  return values.length > 0 ? `${name}（${id}）：${values.join("；")}` : undefined;
}
