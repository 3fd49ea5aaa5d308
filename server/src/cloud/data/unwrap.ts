import { ApiError, type ApiErrorCode } from "@plenvaro/api";
import type { CloudAnswer } from "../cloud-answer.ts";

/** What a refusal means, and what is said when the cloud says nothing itself. */
const REFUSALS: ReadonlyMap<number, [code: ApiErrorCode, message: string, status?: number]> = new Map([
  [402, ["budget_exhausted", '积分不够了，去"账号与积分"里充值后再试。', 402]],
  [404, ["not_found", "没有这项能力或这个任务。"]],
  [410, ["not_found", "结果过了保留期，已经删了。"]],
  [429, ["rate_limited", "今天的次数到上限了，明天再试或联系我们调高。"]],
  [409, ["conflict", "任务还没跑完，结果还取不到。"]],
  [501, ["not_implemented", "这项数据还没有开通。"]],
]);

/** The data of a success. `action` says what was to be done, as in "取能力清单". */
export function unwrap(answer: CloudAnswer, action: string): unknown {
  if (answer.ok && answer.data !== undefined) return answer.data;
  throw dataError(answer, action);
}

export function dataError({ status, message }: Pick<CloudAnswer, "status" | "message">, action: string): ApiError {
  if (status === 0) return new ApiError("provider_unavailable", `云上暂时${action}不了（联系不上），稍后再试一次。`);
  const [code, usual, ownStatus] = REFUSALS.get(status) ?? [
    status >= 500 ? ("provider_unavailable" as const) : ("invalid_input" as const),
    status >= 500 ? `云上这一次没有${action}成，稍后再试。` : `云上没答应这一次${action}。`,
  ];
  return new ApiError(code, message ?? usual, ownStatus === undefined ? {} : { status: ownStatus });
}
