/*
 * Builds a `ProviderError` from an endpoint's error text, taking the status from the text itself
 * and correcting it by the words around it.
 */
import { cutText } from "@plenvaro/contracts/text";
import { ProviderError, type ProviderErrorOptions } from "../../errors.ts";

const LEADING_STATUS = /^\s*([1-5]\d\d)\b/;
const ANY_STATUS = /\b[45]\d\d\b/;
const QUOTA = /credit balance|insufficient|quota|billing|余额|额度不足|额度已用完|欠费/i;
const BAD_KEY = /authentication_error|invalid x-api-key|invalid api key|api key 无效|令牌无效/i;
const FORBIDDEN = /permission|forbidden|auth/i;

/**
 * Compatible endpoints report a bad key or an empty balance under many statuses. The gateway knows them as 401 and
 * 402, so the words decide.
 */
export function anthropicProviderError(text: string, facts: ProviderErrorOptions = {}): ProviderError {
  const why = cutText(text, 200);
  const status = statusOf(why);
  return new ProviderError(status === undefined ? why : `provider http ${status}: ${why}`, { ...facts, status });
}

function statusOf(why: string): number | undefined {
  const leading = LEADING_STATUS.exec(why)?.[1];
  // Server errors and 413 keep their status whatever the words say.
  if (Number(leading) >= 500 || leading === "413") return Number(leading);
  // A leading status shuts out later numbers: "200 then 404" yields none, as 200 is no error
  // status.
  const named = ANY_STATUS.exec(leading ?? why)?.[0];
  const status = named === undefined ? undefined : Number(named);
  // Tested before the key, so "403 insufficient quota" becomes 402, not 401.
  if (status === 402 || QUOTA.test(why)) return 402;
  const isAuth = status === 401 || (status !== 429 && BAD_KEY.test(why)) || (status === 403 && FORBIDDEN.test(why));
  return isAuth ? 401 : status;
}
