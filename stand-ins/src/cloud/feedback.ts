/*
 * Takes in feedback and opens feedback pages to which a session replay can be attached. Feedback
 * goes straight into `submissions`, while a page is kept under a random claim that a later request
 * has to name. Both collections live in memory and are returned, so the caller of `addFeedback`
 * sees what the routes store.
 */
import { randomUUID } from "node:crypto";
import { MINUTE_MS } from "@plenvaro/contracts/durations";
import { z } from "zod";
import { type CloudFrame, jsonBodyOf, Refusal } from "./frame.ts";

const PAGE_LIFE_MS = 30 * MINUTE_MS;

const ReplayId = z.string().regex(/^[\w-]{8,64}$/);
/**
 * The route may hold no `?` or `#`, which keeps query strings and fragments out of the feedback.
 */
const Circumstances = z.strictObject({
  route: z.string().regex(/^[^?#]*$/),
  locale: z.string(),
  app_version: z.string().optional(),
  shell: z.string().optional(),
  screenshot: z.strictObject({ content_type: z.string().startsWith("image/"), data_base64: z.base64() }).optional(),
  diagnostics: z
    .strictObject({ server_version: z.string(), platform: z.string(), errors: z.array(z.string().max(400)).max(50) })
    .optional(),
});
const Submission = Circumstances.extend({
  kind: z.enum(["bug", "idea", "question", "other"]),
  message: z.string().min(1),
  contact: z.string().optional(),
  replay_session_id: ReplayId.optional(),
});

interface FeedbackPage {
  workspace_id: string;
  expires_at: string;
  isSubmitted: boolean;
  replay_session_id?: string;
}

/** The feedback that was handed in, and the feedback pages by their claims. */
export function addFeedback(frame: CloudFrame) {
  const submissions: z.output<typeof Submission>[] = [];
  const pages = new Map<string, FeedbackPage>();

  frame.app.post("/v1/feedback", async (c) => {
    frame.workspaceOf(c);
    // A body that doesn't fit throws before the push, so the routes add only parsed submissions.
    submissions.push(await jsonBodyOf(c, Submission));
    return c.json({ data: { id: `fb_${randomUUID()}` } }, 201);
  });
  frame.app.post("/v1/feedback/sessions", async (c) => {
    const workspace_id = frame.workspaceOf(c);
    // Checked for its shape alone: the page keeps nothing of it.
    await jsonBodyOf(c, Circumstances);
    const claim = `fc_${randomUUID()}`;
    const expires_at = new Date(Date.parse(frame.now()) + PAGE_LIFE_MS).toISOString();
    pages.set(claim, { workspace_id, expires_at, isSubmitted: false });
    return c.json({ data: { claim, url: new URL(`/feedback/${claim}`, c.req.url).href, expires_at } }, 201);
  });
  frame.app.post("/v1/feedback/sessions/replay", async (c) => {
    const workspace_id = frame.workspaceOf(c);
    const asked = await jsonBodyOf(c, z.strictObject({ claim: z.string(), replay_session_id: ReplayId }));
    const page = pages.get(asked.claim);
    // A claim of another workspace gets the same answer as an unknown one.
    if (page?.workspace_id !== workspace_id) throw new Refusal(404, "not_found", "没有这个反馈页");
    // A page opened at 12:00 is over at 12:30 sharp. Until then a replay can be attached again,
    // and the later id replaces the earlier.
    if (page.isSubmitted || page.expires_at <= frame.now()) throw new Refusal(410, "gone", "这个反馈页已经结束");
    page.replay_session_id = asked.replay_session_id;
    return c.json({ data: { attached: true } });
  });
  return { submissions, pages };
}
