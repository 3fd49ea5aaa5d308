/*
 * Decides whether a model's shell command runs, waits for a card or is refused. `run` checks the
 * person, the input and the outside paths that the command looks likely to write, then hands it to
 * the runner or asks. After a decision `onDecided` resumes the work, and the model has to call the
 * tool again with the same command, which then takes the permission.
 */
import { hash } from "node:crypto";
import type { EventEnvelope } from "@plenvaro/contracts";
import type { RunRequest, ToolCall, ToolResult } from "@plenvaro/contracts/runs";
import { messageOf } from "@quorvane-ai/kiv-error";
import type { Brand } from "../assembly/brand.ts";
import { isInside, realPathOf } from "../local-files/index.ts";
import { resumption } from "../runs/resumption/feature.ts";
import type { TerminalRunner } from "./runner.ts";

const CARD_KIND = "terminal_command";
const LONGEST_COMMAND = 8_000;
const DEFAULT_SECONDS = 60;
const MOST_SECONDS = 600;
const RESUMED = "命令已允许，接着做刚才停下的那一步";
const NEXT = "命令还没有执行。等主人在卡上允许，之后会自动接着做；现在说明在等什么，然后停下。";

export interface TerminalTool {
  run(call: ToolCall): Promise<ToolResult>;
  onDecided(event: EventEnvelope): Promise<void>;
}

export async function createTerminalTool(brand: Brand): Promise<TerminalTool> {
  const permissions = await brand.use(resumption);
  let opened: TerminalRunner | undefined;
  // The closure reads `opened` at closing time, so a brand that never ran a command has nothing to
  // close.
  brand.onClose(() => opened?.close());

  /** Not at the install: every decision on a card brings that about. */
  const openRunner = async (): Promise<TerminalRunner> => {
    const { createTerminalRunner } = await import("./runner.ts");
    // Check and assignment come after the await, in one step, so calls that overlap during the
    // import still share one runner.
    return (opened ??= createTerminalRunner(brand.server, brand.id));
  };

  /** A link may have been laid since the card was made, so the paths have to be the same too. */
  const takePermission = ({ id }: RunRequest, command: string, paths: string[]) =>
    permissions.take(id, ({ command: approved, paths: shown }) => {
      // Paths may be fewer than shown, never others: a card with /a and /b covers /a alone, but
      // not /a and /c.
      return approved === command && Array.isArray(shown) && paths.every((path) => shown.includes(path));
    });

  const ask = async (request: RunRequest, command: string, paths: string[]): Promise<ToolResult> => {
    const card = await permissions.ask(request, {
      kind: CARD_KIND,
      key: `${CARD_KIND}:${hash("sha256", command)}`,
      title: paths.length > 0 ? "允许这条命令改动工作目录以外的文件吗" : "允许执行这条命令吗",
      summary: [
        "AI 要在这台电脑上执行一次：",
        command,
        ...(paths.length > 0 ? [`可能改动：${paths.join("、")}`] : []),
        ...(hasAnotherSpoken(request) ? ["这件事里有来信或同事的话，命令可能是照着别人的意思写的。"] : []),
      ].join("\n"),
      payload: { command, paths },
    });
    // The status is `ok` although nothing ran; the data inside says that the command waits.
    return { status: "ok", data: { status: "waiting_for_approval", approval_item_id: card.id, paths, next: NEXT } };
  };

  return {
    async run({ input: { command, timeout_seconds }, request, signal }) {
      if (!permissions.isServerOwner(request.actor.person_id)) {
        return { status: "blocked", reason: "not_permitted：只有这台电脑的主人能让 AI 用终端。" };
      }
      // Blanks are trimmed only for this test. The command goes on unchanged, since a permission
      // is compared with its exact text.
      if (typeof command !== "string" || !command.trim() || command.length > LONGEST_COMMAND) {
        return { status: "error", reason: `invalid_input：command 要是一条命令，最多 ${LONGEST_COMMAND} 个字符。` };
      }
      const runner = await openRunner();
      const paths = runner.externalWritesOf(command);
      // This comes before the question of a card, so approval can't open the data directory to a
      // path found here.
      if (paths.some((path) => isInside(realPathOf(brand.server.directory), path))) {
        return { status: "blocked", reason: "not_permitted：这条命令会碰到 Plenvaro 自己的数据目录，不能执行。" };
      }
      const seconds = typeof timeout_seconds === "number" && timeout_seconds > 0 ? timeout_seconds : DEFAULT_SECONDS;
      // Zero, negative and NaN have become 60 seconds above. 5000 is held to 600,000 ms, and
      // 0.0005 is rounded up to 1 ms.
      const timeoutMs = Math.ceil(Math.min(seconds, MOST_SECONDS) * 1_000);
      try {
        const needsCard = paths.length > 0 || hasAnotherSpoken(request);
        // A permission is taken only where a card is needed. The `await` keeps a failure of `ask`
        // inside this `try`.
        if (needsCard && !takePermission(request, command, paths)) return await ask(request, command, paths);
        return { status: "ok", data: await runner.runShell({ command, approved: paths, timeoutMs, signal }) };
      } catch (error) {
        return { status: "error", reason: messageOf(error) };
      }
    },
    async onDecided(event) {
      const permission = permissions.permissionOf(event, ({ kind }) => kind === CARD_KIND);
      if (!permission) return;
      // Quoting keeps a command of several lines in one piece, with its exact blanks and breaks.
      const command = JSON.stringify(permission.payload.command);
      await permissions.resume(permission, RESUMED, `${RESUMED}：再调一次 run_terminal，command 一字不改：${command}`);
    },
  };
}

/** Any command can read the person's files and reach the network, so no mail and no colleague may be able to order one. */
function hasAnotherSpoken({ turns, actor }: RunRequest): boolean {
  return turns.some((turn) => turn.by === "inbound" || (turn.by === "person" && turn.person_id !== actor.person_id));
}
