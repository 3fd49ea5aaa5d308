/** A change that was made on trial, to be kept or rolled back once its effect shows. */
export interface TrialChange {
  title: string;
  status: string;
  outcome?: { verdict: string; summary?: string };
  window?: { eval_after?: string };
}

/**
 * A verdict outranks the status: with the verdict "rollback", even a graduated change gets
 * "rollback". Without either, the answer is "wait", and only the reason depends on the date.
 */
export function adviceOf(
  { outcome, status, window }: TrialChange,
  now_ms: number,
): { advice: "keep" | "rollback" | "wait"; reason: string } {
  // `||` and not `??`, so that an empty summary also gets the stock reason.
  if (outcome?.verdict === "keep") return { advice: "keep", reason: outcome.summary || "验效通过，保留" };
  if (outcome?.verdict === "rollback") return { advice: "rollback", reason: outcome.summary || "验效没达标，建议回滚" };
  if (status === "graduated") return { advice: "keep", reason: "已转正" };
  if (status === "rolled_back") return { advice: "rollback", reason: "已回滚" };
  const until = window?.eval_after ?? "";
  if (Date.parse(until) > now_ms)
    return { advice: "wait", reason: `观察期到 ${until.slice(0, 10)}，样本不够前不下结论` };
  return { advice: "wait", reason: "观察期已到，等你看数据后决定保留或回滚" };
}
