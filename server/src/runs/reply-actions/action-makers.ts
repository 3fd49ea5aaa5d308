import type { JsonObject } from "@plenvaro/contracts";
import { membersOf, textOf } from "@plenvaro/contracts/cards";

/** A button under an agent's reply. */
export type ReplyAction = JsonObject & { kind: string };

export type ActionMaker = (call: {
  tool: string;
  input: JsonObject;
  data: unknown;
  assignment_id: string;
}) => ReplyAction[];

/** The tools whose success gives a button, by their bare name. */
export const ACTION_MAKERS: ReadonlyMap<string, ActionMaker> = new Map<string, ActionMaker>([
  ["write_report_to_doc", ({ data }) => linkTo(data, "打开文档")],
  ["update_table_records", ({ data }) => linkTo(data, "打开表格")],
]);

/** The address comes from another service, and a button must not run a script. */
function linkTo(data: unknown, label: string): ReplyAction[] {
  const url = URL.parse(textOf(membersOf(data).url) ?? "");
  return url?.protocol === "https:" ? [{ kind: "link", label, url: url.href }] : [];
}
