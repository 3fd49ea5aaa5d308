/*
 * Checks what the model passed to the tool, starts a learning job and waits a short while for its
 * outcome. Wrong input comes back as an error with a reason before any job exists, so the model
 * can correct itself. The answer also tells the model what it may say to the user, depending on
 * whether the job is done.
 */
import type { ToolCall, ToolResult } from "@plenvaro/contracts/runs";
import { textsOf } from "@plenvaro/contracts/lenient";
import { normalizeSiteUrl } from "@plenvaro/support-core/learning";
import type { Brand } from "../../assembly/brand.ts";
import type { ImportJobs } from "../../knowledge/imports/jobs.ts";
import { profile } from "../../onboarding/profile/feature.ts";
import type { SupportLearner } from "./support-learner.ts";

const MOST_SITES = 5;
const DEFAULT_MONTHS = 6;
const MOST_MONTHS = 24;
const READING_WAIT_MS = 8000;

/** Without addresses it reads the brand's own website. */
export async function learnSupportKnowledge(
  brand: Brand,
  { jobs, learner }: { jobs: ImportJobs; learner: SupportLearner },
  { input, request: { actor, matter_id } }: ToolCall,
): Promise<ToolResult> {
  const { months = DEFAULT_MONTHS } = input;
  // The default covers only a missing value. The text "6", null and 2.5 are all refused, while 0
  // is valid and leaves the mail out.
  if (!Number.isInteger(months) || Number(months) < 0 || Number(months) > MOST_MONTHS) {
    return { status: "error", reason: `months 是 0 到 ${MOST_MONTHS} 的整数，0 是不看邮件。` };
  }
  // Blank entries go first, so a list of nothing but blanks falls back to the website in the
  // profile.
  const written = textsOf(input.urls).filter((url) => url.trim() !== "");
  const wrong = written.find((url) => normalizeSiteUrl(url) === undefined);
  if (wrong !== undefined) return { status: "error", reason: `这不是网址：${wrong}` };
  if (written.length > MOST_SITES) return { status: "error", reason: `一次最多看 ${MOST_SITES} 个网站。` };
  const { website } = (await brand.use(profile)).companyFacts();
  // The flattening takes a single address, a list or nothing: a missing website gives an empty
  // list, and then only the mail is read.
  const urls = written.length > 0 ? written : [website ?? []].flat();
  if (urls.length === 0 && months === 0) return { status: "error", reason: "要给官网地址，或者让我看往来邮件。" };

  const started = learner.start(actor, { urls, months: Number(months), matter_id });
  // A job that ends within eight seconds gives its result in this very answer. A slower one is
  // reported with its present state and goes on in the background.
  const { id: batch_id, state, summary } = await jobs.settle(started, READING_WAIT_MS);
  if (state === "failed") return { status: "error", reason: summary ?? "没学成。" };
  const next =
    state === "done" ? "把 message 照实告诉用户。" : "告诉用户已经在学，做完结果会记在这个对话里。不要说已经生效。";
  return { status: "ok", data: { batch_id, state, ...(summary && { message: summary }), next } };
}
