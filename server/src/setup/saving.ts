import { mayDecideSetup, whoCan } from "./access.ts";
import type { SetupContext } from "./asking.ts";
import type { ConnectionNeed, SetupPayload } from "./card-forms.ts";
import { connectionDeskOf } from "./connection-desk.ts";
import { valuesOf } from "./fields.ts";
import { SetupCardError, type SetupTarget, type SetupValues } from "./setup-target.ts";

/** Stores what a person decided on a card, under their rights of this moment. `given` is outside input. */
export async function saveDecision(
  context: SetupContext,
  payload: SetupPayload | undefined,
  by: string,
  given: unknown,
): Promise<void> {
  if (payload?.form === "connect_request") {
    const missing = await missingOf(context, payload.needs);
    if (missing.length === 0) return;
    const names = missing.map(({ label }) => label).join("、");
    throw new SetupCardError("invalid_input", `还没连上：${names}。到「连接」页连上就行。`);
  }
  const target = payload && context.target(payload.target);
  if (!payload || !target) throw new SetupCardError("unknown_target", "这项设置已经没有了，这张卡可以不用理。");
  const verdict = mayDecideSetup(context.host, target, by);
  if (!verdict.ok) throw new SetupCardError("forbidden", `「${target.name}」只有${verdict.who.join("、")}能设。`);
  const values = valuesOf({ fields: payload.fields, values: given });
  await refuseDenied(context, target, values, verdict.denied ?? []);
  await target.apply(values);
}

export async function missingOf(
  { brand }: SetupContext,
  needs: readonly ConnectionNeed[],
): Promise<readonly ConnectionNeed[]> {
  const connections = await connectionDeskOf(brand);
  return needs.filter(({ service }) => !connections.isReady(service));
}

/** The person may save the card as long as those fields stay as they are. */
async function refuseDenied(
  { host }: SetupContext,
  target: SetupTarget,
  values: SetupValues,
  denied: readonly string[],
): Promise<void> {
  if (denied.length === 0) return;
  const now = new Map((await target.fields()).map((field) => [field.key, field]));
  const changed = denied.find((key) => (values[key] ?? "") !== (now.get(key)?.suggested ?? ""));
  if (changed === undefined) return;
  const who = whoCan(host, [target.access?.fields?.[changed]]).join("、");
  throw new SetupCardError("forbidden", `「${now.get(changed)?.label ?? changed}」只有${who}能改。`);
}
