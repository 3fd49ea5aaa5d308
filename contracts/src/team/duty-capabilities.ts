import { recordOf, recordsOf, textOf, textsOf } from "../text/lenient.ts";
import { baseRoleId } from "./base-role-id.ts";

export interface DutyFacts {
  id: string;
  capabilities: readonly string[];
  actions: readonly { id: string; target?: string }[];
  mode?: string;
}

export interface CapabilityProblem {
  role_id: string;
  /** An action id, or "mode:browser". */
  action: string;
  /** Any one of these would do. */
  need: string[];
  message: string;
}

export interface CapabilityNeeds {
  /** By "<action>@<target>", which wins, or by the action alone. "<action>@" is the action without a target. */
  actions: ReadonlyMap<string, readonly string[]>;
  browserMode: readonly string[];
  /** By base role id: the actions that are accepted although nothing carries them out. */
  knownGaps: ReadonlyMap<string, readonly string[]>;
}

const BROWSER_MODE = "mode:browser";
const ANY_BROWSER = ["browser_hosts", "browser_extension"];

/** A feature whose tools depend on a capability adds the rows of its actions. */
export const CAPABILITY_NEEDS: CapabilityNeeds = {
  actions: new Map([
    ["stage_refund", ["shop_orders"]],
    ["stage_reddit_write", ANY_BROWSER],
    ["draft_press_release", ["press_releases"]],
    ["draft_forum_post", ["forum_posts"]],
    ["save_b2b_contacts", ["b2b_contacts"]],
    ["request_design", ["request_design"]],
    ["mark_amazon_keyword", ["amazon_keywords"]],
    ["set_listing_check_rule", ["amazon_listing"]],
    ["learn_support_knowledge", ["support_knowledge"]],
    ["propose_knowledge_toggle", ["support_knowledge"]],
  ]),
  browserMode: ANY_BROWSER,
  knownGaps: new Map(),
};

/** What a duty declares and can't do. Such a duty would load, and its model would silently lack the tool. */
export function dutyCapabilityProblems(duty: DutyFacts, needs = CAPABILITY_NEEDS): CapabilityProblem[] {
  const { id, capabilities, actions, mode } = recordOf(duty);
  const role_id = textOf(id);
  const held = new Set(textsOf(capabilities));
  const gaps = needs.knownGaps.get(baseRoleId(role_id)) ?? [];

  const check = (action: string, written: string, need: readonly string[] = []): CapabilityProblem[] => {
    if (need.length === 0 || need.some((capability) => held.has(capability)) || gaps.includes(action)) return [];
    const message = `${role_id} 写了「${written}」，却没有能做这件事的能力（要 ${need.join(" / ")} 之一）：模型手里会静默没有这条工具路`;
    return [{ role_id, action, need: [...need], message }];
  };

  const problems = recordsOf(actions).flatMap((entry) => {
    const action = textOf(entry.id);
    const need = needs.actions.get(`${action}@${textOf(entry.target)}`) ?? needs.actions.get(action);
    return check(action, `动作 ${action}`, need);
  });
  return mode === "browser" ? [...problems, ...check(BROWSER_MODE, "mode: browser", needs.browserMode)] : problems;
}
