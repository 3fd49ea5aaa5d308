import type { MessageRole } from "@quorvane-ai/kiv-llm";
import { nativeCatalogFact, validateDeliveryAccepted } from "@quorvane-ai/kiv-session-format";
import { isCount, isJsonObject } from "@quorvane-ai/kiv-util-values";
import type { SessionEventType } from "./event.ts";
import {
  firstFault,
  isBoolean,
  isName,
  isPositive,
  isPresent,
  isSeqList,
  isText,
  listOf,
  nonEmpty,
  oneOf,
  optional,
  record,
} from "./member-tests.ts";
import { isProducerSource, messageFault } from "./message-fault.ts";
import { isStrictlyIncreasing } from "./seq-ranges.ts";
import type { Members, Test, UncheckedEvent } from "./unchecked-event.ts";
import { SESSION_FORMAT_VERSION } from "./version.ts";

/** Says what is wrong with an event's data, if anything is, in words that follow the event's name. */
type DataRule = (data: Members, event: UncheckedEvent) => string | undefined;

function members(tests: Readonly<Record<string, Test>>): DataRule {
  const faultOf = firstFault(tests);
  return (data) => {
    const fault = faultOf(data);
    return fault === undefined ? undefined : ` has invalid data.${fault}`;
  };
}

/** A message of that role, and members of the event beside it. */
function withMessage(role: MessageRole, tests: Readonly<Record<string, Test>> = {}): DataRule {
  const others = members(tests);
  return (data, event) => {
    const fault = messageFault(role, data.message);
    return fault === undefined ? others(data, event) : `: ${fault}`;
  };
}

const isTurnOrNone: Test = (value) => value === null || isCount(value);
const stepPosition = { turn: isPositive, step: isPositive };
const callConfig = record({ provider: isText, model: isText });
const adapterDefaults: Test = (value) =>
  isJsonObject(value) &&
  Object.entries(value).every(([name, mark]) => (name === "reasoningEffort" || name === "maxTokens") && mark === true);
const isToolList = listOf(record({ name: isText }));
const isStream = listOf(record({ type: isText }));
const isAscendingList: Test = (value) => isSeqList(value) && isStrictlyIncreasing(value as number[]);
const span = {
  shadowedRange: record({ start: isCount, end: isCount }),
  shadowedSeqs: isSeqList,
  shadowedTokenCount: isCount,
};
const job = { jobId: isText, owner: isText, kind: isText, label: isText, startedAt: isPresent };
const descriptor = { version: isPositive, provider: isText };
const dispatch = { subCallId: isText, rootCallId: isText, parentCallId: isText, name: isText, arguments: isPresent };

const settlement: DataRule = ({ turn, step, stream }) =>
  isCount(turn) && isCount(step) && isStream(stream) ? undefined : " has invalid settlement fields";

const requestHeader: DataRule = ({ header, reason }) => {
  // It marks the logs of a retired harness, which aren't opened.
  if (reason === "fallback") return " has invalid data.reason";
  if (!isJsonObject(header) || !callConfig(header.config)) return " has invalid data.header";
  const { tools, adapterDefaults: marks } = header;
  if (tools !== undefined && !isToolList(tools)) return " has invalid data.header.tools";
  if (marks === undefined) return undefined;
  const config = header.config as Members;
  const marksWhatIsThere = adapterDefaults(marks) && Object.keys(marks as Members).every((name) => name in config);
  return marksWhatIsThere ? undefined : " has invalid adapterDefaults";
};

const firstDescriptor = members(descriptor);
const laterDescriptor = members({ ...descriptor, mode: isText });
const subagentDescriptor: DataRule = (data, event) =>
  data.version === 1 ? firstDescriptor(data, event) : laterDescriptor(data, event);

const answer = withMessage("assistant", { usage: optional(isJsonObject), interrupted: optional(isBoolean) });
const isUserMessage: Test = (value) => messageFault("user", value) === undefined;

/**
 * The events that this harness interprets, and what each one's data must hold. Further members are welcome.
 *
 * What passes here on its way into a log also passes when the log is opened, so a rule may only ever become weaker.
 */
const DATA_RULES = {
  "turn/start": members({ turn: isPositive }),
  "turn/end": members({ turn: isPositive, reason: record({ kind: isName }) }),
  "step/start": members(stepPosition),
  "step/end": members(stepPosition),
  "request/header": requestHeader,
  "request/context": members({ provider: isText, contextWindow: optional(isCount) }),
  "system/message": withMessage("system", stepPosition),
  "developer/message": withMessage("developer", { headerSeq: optional(isCount) }),
  "user/message": (data) => {
    const fault = messageFault("user", data);
    return fault && `: ${fault}`;
  },
  "assistant/message": (data, event) => settlement(data, event) ?? answer(data, event),
  "assistant/attempt": settlement,
  "llm/retry": members({ ...stepPosition, provider: isText, policyKey: isText, retry: isPositive, retryId: isName }),
  "tool/call": members({ callId: isText, name: isText, arguments: isText }),
  "tool/result": withMessage("tool", { error: optional(record({ name: isText, code: isText })) }),
  "agent/inbox/spliced": members({
    target: oneOf("next-turn", "next-step"),
    start: isCount,
    removedCount: optional(isCount),
    inserted: listOf(isUserMessage),
    outcome: optional(isText),
  }),
  "session/end-seed": members({ inherited: oneOf(true) }),
  "session/title": members({ title: isText, messageSeqs: isSeqList, source: record({ kind: isText }) }),
  "session/title-llm-request": members({ messages: listOf(record({ source: isProducerSource })) }),
  "image/offload": members({
    targets: nonEmpty(listOf(record({ seq: isCount, imageIndexes: nonEmpty(isAscendingList) }))),
  }),
  "compaction/start": members({ compactionId: isText, turn: isTurnOrNone }),
  "compaction/summary": members({ compactionId: isText, turn: isTurnOrNone, ...span }),
  "compaction/prune": members(span),
  "compaction/end": members({ compactionId: isText, turn: isTurnOrNone }),
  "model/selection": members({ provider: isText, model: isText, reasoningEffort: optional(isText) }),
  "plan/mode": members({ active: isBoolean }),
  "permission/preset": members({ preset: isText }),
  "sandbox/mode": members({ mode: isText, source: optional(isText) }),
  "approval/policy": members({ policy: isText, source: optional(isText) }),
  "agent-preset/selected": members({ agentPreset: isName }),
  "working-directory/change": members({ cwd: isText }),
  "goal/change": members({ operation: isText }),
  "job/registered": members(job),
  "job/settled": members(job),
  "subagent/descriptor": subagentDescriptor,
  "subagent/catalog": (data) => {
    nativeCatalogFact(data);
    return undefined;
  },
  "tool/ptc-dispatch-start": members(dispatch),
  "tool/ptc-dispatch": members(dispatch),
  "team/mode": members({}),
  "team/task": members({ teamId: isText, version: isCount, task: isJsonObject }),
  "todo/write": members({ todos: listOf(record({ status: isText, content: isText })) }),
  "command/done": members({
    commandId: isText,
    kind: isText,
    text: optional(isText),
    sourceEventSeq: optional(isCount),
  }),
  "feedback/record": members({}),
  "feedback/message-put": members({
    sessionId: isText,
    item: record({
      messageId: isText,
      rating: oneOf("positive", "negative"),
      version: isText,
      createdAt: isCount,
      updatedAt: isCount,
      note: optional(isText),
    }),
  }),
  "feedback/message-delete": members({ sessionId: isText, messageId: isText }),
  "deliverables/presented": members({ files: listOf(record({ path: isText })) }),
  "web/quorvane-search-llm-request": members({}),
  "session-log-quorvane/delivery-accepted": (_data, event) => {
    validateDeliveryAccepted(event, SESSION_FORMAT_VERSION);
    return undefined;
  },
  // The first half of the type makes the compiler ask for a rule for every event that any package declares.
} satisfies Record<SessionEventType, DataRule> & Record<string, DataRule>;

const dataRules: ReadonlyMap<string, DataRule> = new Map(Object.entries(DATA_RULES));

/** The types that this harness interprets. Events of other types are accepted only when marked as ignorable. */
export const KNOWN_SESSION_EVENT_TYPES: ReadonlySet<string> = new Set(dataRules.keys());

/** Whether this harness may open a log that holds the event: it interprets the type, or may skip the event. */
export function isReadable({ type, ignorable }: Pick<UncheckedEvent, "type" | "ignorable">): boolean {
  return dataRules.has(type) || ignorable === true;
}

/** Whether the event is one that this harness skips. Its members may be anything: they are kept, and never looked at. */
export function isOpaqueEvent({ type, ignorable }: { readonly type: string; readonly ignorable?: unknown }): boolean {
  return ignorable === true && !dataRules.has(type);
}

/** Throws if the data of an event lacks what its type needs. Events of unknown types are nobody's business here. */
export function validateSessionEventData(event: UncheckedEvent, subject: string): void {
  const rule = dataRules.get(event.type);
  if (rule === undefined) return;
  if (!isJsonObject(event.data)) throw new Error(`${subject} has invalid data`);
  const fault = rule(event.data, event);
  if (fault !== undefined) throw new Error(subject + fault);
}
