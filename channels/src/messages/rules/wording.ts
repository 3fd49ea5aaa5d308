/*
 * Turns the parts of a message rule into Chinese phrases for a person to read: `whenZh` joins the
 * conditions that `conditionZh` words one by one, and `actionZh` words a single action. Position
 * and label ids are shown by name where the context has one, and as they stand otherwise.
 */
import { KIND_ZH } from "../kinds.ts";
import type { RuleAction, RuleCondition, RuleContext, RuleWhen } from "./rule.ts";

const SOURCE_ZH = { email: "邮件来的", chat: "网站聊天来的", dm: "社媒私信来的" };

export function conditionZh({ type, value }: RuleCondition): string {
  switch (type) {
    case "from":
      return `${value.replace(/^@/, "")} 发来`;
    case "to_account":
      return `发到 ${value}`;
    case "subject_has":
      return `主题含「${value}」`;
    case "body_has":
      return `正文含「${value}」`;
    case "kind":
      return `类型是「${KIND_ZH[value]}」`;
    case "source":
      return SOURCE_ZH[value];
    case "has_attachment":
      return value ? "带附件" : "不带附件";
    case "ai":
      return `像是「${value}」`;
  }
}

export function whenZh({ match, conditions, except = [] }: RuleWhen): string {
  const text = conditions.map(conditionZh).join(match === "any" ? "，或" : "，且");
  return except.length === 0 ? text : `${text}（${except.map((sender) => sender.replace(/^@/, "")).join("、")} 除外）`;
}

export function actionZh(action: RuleAction, { positions, labels, personName }: RuleContext = {}): string {
  switch (action.type) {
    case "hand_to":
      return `交给${nameOf(action.position_id, positions)}`;
    case "notice":
      return "只是通知、不烦你";
    case "label":
      return `打标签「${nameOf(action.label, labels)}」`;
    case "record":
      return action.sink_name ? `记到「${action.sink_name}」` : "记下来";
    case "notify":
      // 我 stands in when the action has no person id, the context has no lookup, or the lookup
      // finds no name.
      return `告诉${(action.person_id && personName?.(action.person_id)) || "我"}一声`;
    case "digest":
      return "进今天的简报";
    case "draft":
      return action.instruction ? `起草回复：${action.instruction}（等你批）` : "起草回复（等你批）";
  }
}

function nameOf(id: string, named: RuleContext["labels"] = []): string {
  return named.find((entry) => entry.id === id)?.name_zh || id;
}
