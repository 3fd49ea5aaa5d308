import { mayDecideSetup, whoCan } from "./access.ts";
import type { SetupContext } from "./asking.ts";
import type { ConnectionNeed, SetupPayload } from "./card-forms.ts";
import { connectionDeskOf } from "./connection-desk.ts";
import { valuesOf } from "./fields.ts";
import { SetupCardError, type SetupField, type SetupTarget, type SetupValues } from "./setup-target.ts";

type FieldsByKey = ReadonlyMap<string, SetupField>;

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
  const now = new Map((await target.fields()).map((field) => [field.key, field]));
  refuseDenied(context, target, { now, values, denied: verdict.denied ?? [] });
  // Before it was set, a field only suggests something.
  if (payload.change || (await target.satisfied())) refuseOverwriting(payload.fields, now, values);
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
function refuseDenied(
  { host }: SetupContext,
  target: SetupTarget,
  { now, values, denied }: { now: FieldsByKey; values: SetupValues; denied: readonly string[] },
): void {
  const changed = denied.find((key) => (values[key] ?? "") !== (now.get(key)?.suggested ?? ""));
  if (changed === undefined) return;
  const who = whoCan(host, [target.access?.fields?.[changed]]).join("、");
  throw new SetupCardError("forbidden", `「${now.get(changed)?.label ?? changed}」只有${who}能改。`);
}

/** A card shows what was known when it was made. What somebody has set since stays. */
function refuseOverwriting(shown: readonly SetupField[], now: FieldsByKey, values: SetupValues): void {
  for (const { key, label, suggested, current = suggested } of shown) {
    const value = now.get(key)?.suggested;
    if (value && value !== current && value !== values[key]) {
      throw new SetupCardError("conflict", `「${label}」已经有人设成「${value}」了，没有用这张卡再改。`);
    }
  }
}
