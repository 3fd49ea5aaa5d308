/*
 * Hands the name of what a person wants connected or set to a single tool, and words the answer by
 * the shape of the data that comes back. The text supplies only the name; the data decides whether
 * the answer speaks of a missing connection, the values in place, a state or a setup to agree to.
 */
import { recordOf, recordsOf, textOf } from "@plenvaro/contracts/lenient";
import type { RunRequest } from "@plenvaro/contracts/runs";
import { branch } from "../branch.ts";
import { type Answer, callTool, mayCall, stuckAt } from "../stub-run.ts";

const REQUEST_SETUP_TOOL = "request_setup";

const CONNECT = /(?:连上|连接|接上|接入|接通|绑定|授权)[一下我们的\s]{0,4}「?([A-Za-z][\w .-]{1,30}\w)/;
const SET_UP = /(?:设置|补上|填上|改)[一下好\s]{0,3}「([^」\n]{2,30})」/;

/** A person wants something connected or set. The card for it follows when the run ends. */
export const setupRequest = branch(setupAsked, async (run, setting) =>
  renderSetupRequestAnswer(setting, await callTool(run, REQUEST_SETUP_TOOL, { setting, why: "你刚才说的" })),
);

function setupAsked(request: RunRequest, text: string): string | undefined {
  if (!mayCall(request, REQUEST_SETUP_TOOL)) return undefined;
  // A quoted setting is tried first and kept as written. A name to connect is lowercased: "连上 My
  // Shop" gives "my shop".
  return SET_UP.exec(text)?.[1] ?? CONNECT.exec(text)?.[1]?.toLowerCase();
}

function renderSetupRequestAnswer(setting: string, { data, failed }: Answer): string {
  if (failed !== undefined) return stuckAt(failed);
  const { needs_connection, connection_name, needs_setup, setup_name, change, state, fields } = recordOf(data);
  // A missing connection is told first, whatever else the data holds.
  if (typeof needs_connection === "string") {
    return `要先连上${textOf(connection_name) || needs_connection}：在下面这张卡上连好，我就接着做。`;
  }
  // Values are listed only when no setup is needed; otherwise the fields are passed over and the
  // setup is told.
  if (Array.isArray(fields) && typeof needs_setup !== "string") return renderSetupState(setting, recordsOf(fields));
  if (typeof needs_setup !== "string") return `${textOf(state)}。`;
  const name = textOf(setup_name) || needs_setup;
  if (change === true) return `${name}我打算这样改：在下面这张卡上点头就生效。`;
  return `${name}我去查一遍、定个方案，出在下面这张卡上（查不成会照实写在卡上）；你点头我就接着做。`;
}

function renderSetupState(setting: string, fields: Record<string, unknown>[]): string {
  const values = fields.map(({ label, now }) => `- ${textOf(label)}：${textOf(now) || "没填"}`);
  return ["我刚从库里读的，现在是这样：", "", `**${setting}**（设好了）`, ...values].join("\n");
}
