import type { Context } from "hono";
import { html } from "hono/html";
import { finishAuthorization, type Connecting } from "../connections/connect.ts";
import { ERROR_STATUS } from "../protocol.ts";
import { RuntimeError } from "../runtime-error.ts";

/** Where a provider sends the person's browser back to. */
export async function answerCallback(context: Context, connecting: Connecting): Promise<Response> {
  // The address holds the code. No page that is opened from here may learn it.
  context.header("referrer-policy", "no-referrer");
  context.header("cache-control", "no-store");
  context.header("content-security-policy", "default-src 'none'");
  try {
    await finishAuthorization(connecting, new URL(context.req.url).searchParams);
    return await context.html(page("已连接", "可以关掉这个页面，回到工作台。"));
  } catch (error) {
    if (!(error instanceof RuntimeError)) throw error;
    return context.html(page("没有连上", error.message), ERROR_STATUS[error.code]);
  }
}

/** The text may quote the provider; the template escapes it. */
function page(title: string, text: string): ReturnType<typeof html> {
  return html`<!doctype html>
    <html lang="zh">
      <meta charset="utf-8" />
      <title>${title}</title>
      <h1>${title}</h1>
      <p>${text}</p>
    </html>`;
}
