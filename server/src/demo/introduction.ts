import { writeFileSync } from "node:fs";
import { join } from "node:path";
import type { StartedServer } from "../program/start-server.ts";

/** The cards that the first customer's mail has led to. */
export interface FirstCards {
  refund: string;
  reply: string;
}

/** For a shell with the variables below. `docs/first-steps.md` has the same lines. */
const FIRST_STEPS = String.raw`curl -sK "$LOGIN" $PLENVARO/v1/approvals

for CARD in $REFUND $REPLY; do
  TOKEN=$(curl -sK "$LOGIN" $PLENVARO/v1/approvals/$CARD | sed 's/.*"decision_token":"\([^"]*\)".*/\1/')
  curl -sK "$LOGIN" $PLENVARO/v1/approvals/$CARD/decide --json '{"action":"approve","decision_token":"'$TOKEN'"}'
done

sleep 7
curl -sK "$LOGIN" $PLENVARO/v1/approvals/$REPLY
curl -sK "$LOGIN" $PLENVARO/v1/demo/observations
`;

export function introduction({ server, url }: StartedServer, cards: FirstCards, directory: string): string {
  const login = keepLogin(server, join(directory, "login"));
  return `[plenvaro] 演示已启动：${url}
[plenvaro] 除了外面的世界和模型，一切都是真的。没有东西会离开这台电脑，停下（Ctrl+C）就全部清除。

一位客户刚写来信要退货，退款和回信在卡上等你，还有一位正在写。另开一个终端，先贴这一行：

export PLENVARO=${url} LOGIN="${login}" REFUND=${cards.refund} REPLY=${cards.reply}

再看看有哪些卡，批准第一位客户的两张，几秒后看结果：

${FIRST_STEPS}
`;
}

/** A file for curl, so that no credential shows on the screen or in a shell's history. */
function keepLogin(server: StartedServer["server"], path: string): string {
  const { identity, startup } = server;
  const session = identity.verifyLogin(identity.issueLogin(server.ownerEmail()).token);
  const headers = [`authorization: Bearer ${session?.session_token ?? ""}`, `x-assignment: ${startup.assignment.id}`];
  writeFileSync(path, headers.map((header) => `header = "${header}"\n`).join(""), { mode: 0o600 });
  return path;
}
