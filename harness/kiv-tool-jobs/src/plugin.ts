/*
 * Gives agents three tools to list, read and stop their background jobs, and sets up the notices
 * about jobs that end. The tools and the notices share one CompletionNotices: job_output fetches
 * the text it holds back, and job_kill reports the stops that the model asked for. The calling
 * agent's id goes along with each request to the jobs service, which ties the tools to that
 * agent's jobs.
 */
import { JobId, type JobView } from "@quorvane-ai/kiv-jobs";
import { defineTool, ToolArgsError } from "@quorvane-ai/kiv-tools";
import type { JsonValue } from "@quorvane-ai/kiv-util-values";
import { type Resolved, Schema } from "@quorvane-ai/plaxen";
import type { Context } from "@quorvane-ai/trellon";
import { CompletionNotices } from "./completion-notices.ts";
import { fitWithSuffix, joinLines, renderRead, shortLabel, statusOf } from "./job-texts.ts";

export const name = "tool-jobs";
export const inject = ["agents", "jobs", "tools"];

/**
 * maxWakes has no default on purpose: left out, it stays undefined, which the notices take as no
 * limit.
 */
export const Config = Schema.object({
  inlineBytes: Schema.natural().default(4096).description("The longest notice that carries output. 0: none does."),
  delivery: Schema.union(["wakeup", "queue"] as const)
    .default("wakeup")
    .description("Whether a notice starts a turn of an idle agent."),
  maxWakes: Schema.natural().description("How often notices may wake one agent; by default without a limit."),
}).default({});

const DEFAULT_WAIT_MS = 30_000;
const MAX_WAIT_MS = 600_000;
const JOB_ID = { type: "string", required: true, description: "The id with which the job was started." } as const;

const json = {
  schema: { type: "json" },
  render: (_: unknown, value: JsonValue) => [{ type: "text" as const, text: JSON.stringify(value) }],
} as const;

/** Lets agents look after their background jobs. */
export function apply(ctx: Context, config: Resolved<typeof Config>): void {
  const { jobs, tools } = ctx;
  const notices = new CompletionNotices(ctx, config);
  tools.register(
    defineTool({
      name: "job_list",
      description: "Lists this session's background jobs.",
      parameters: {},
      output: json,
      execute: async (_, { agent }) => ({ jobs: jobs.list(agent?.id).map(publicJob) }),
    }),
  );
  tools.register(
    defineTool({
      name: "job_output",
      description:
        "Reads what a background job has written since you last read it. You get a notice when a job ends, so don't " +
        "poll. If your answer depends on a job, wait for it: jobs that still run may be stopped when you are done.",
      parameters: {
        job_id: JOB_ID,
        wait: { type: "boolean", description: "True: first wait until the job has ended or the time is up." },
        timeout_ms: { type: "number", description: `How long to wait: ${DEFAULT_WAIT_MS}, at most ${MAX_WAIT_MS}.` },
      },
      output: { schema: { type: "string" }, render: (_, text) => [{ type: "text", text }] },
      async execute({ job_id, wait, timeout_ms = DEFAULT_WAIT_MS }, { agent, signal }) {
        const id = validateJobId(job_id);
        // The time is capped, so 900000 becomes 600000. The read below follows whether the job has
        // ended or the time is up, so a job that still runs yields its output so far.
        if (wait) await jobs.wait(id, Math.min(timeout_ms, MAX_WAIT_MS), agent?.id, signal);
        // The read comes first: it refuses another session's job.
        const read = jobs.read(id, agent?.id);
        // The held text was read earlier, so it goes first. Held "a\n" and new "b\n" become
        // "a\nb": the last newline is cut because the status line brings its own. If both are
        // empty, the placeholder stands in.
        const text = joinLines([notices.takeHeldText(id), renderRead(read)]).replace(/\n$/, "") || "(no new output)";
        const status = `\n[status: ${statusOf(read.job)}]`;
        // When the budget is short, the beginning of the text is cut, so the latest output and the
        // status are what remains.
        return fitWithSuffix(text, status, read.job.outputLimitBytes, "\n[output truncated]");
      },
    }),
  );
  tools.register(
    defineTool({
      name: "job_kill",
      description: "Asks a background job to stop.",
      parameters: { job_id: JOB_ID, reason: { type: "string", description: "Why, in a few words." } },
      output: json,
      async execute({ job_id, reason }, { agent }) {
        const id = validateJobId(job_id);
        const isRequested = jobs.kill(id, agent?.id, reason) === "requested";
        // Only a requested stop is remembered. A job that had already finished will not settle
        // again, and its id would stay in the set.
        if (isRequested) notices.rememberStop(id);
        const outcome = isRequested ? "cancellation-requested" : "already-finished";
        // Looked up after the request, so the status is the one the job has by then; a requested
        // stop need not have taken effect yet.
        return { outcome, job: publicJob(jobs.get(id, agent?.id)) };
      },
    }),
  );
}

/**
 * Blank ids are refused as an argument error before any job is looked up. Other ids pass
 * unchanged, including blanks around them.
 */
function validateJobId(text: string): JobId {
  if (text.trim() === "") throw new ToolArgsError(["invalid job_id: expected a non-empty string"]);
  return JobId(text);
}

/**
 * Picks the fields that the model may see and shortens the label, which can be a whole script. The
 * owner and the output figures stay out, and an empty progress or detail leaves no key.
 */
function publicJob(job: JobView): JsonValue {
  const { id, kind, status, progress, detail } = job;
  return { id, kind, label: shortLabel(job), status, ...(progress && { progress }), ...(detail && { detail }) };
}
