/*
 * Tool calls pass through runForCaller, which turns away calls without an agent or from a
 * delegated subagent and then hands a Caller to the callback. Caller translates the model's flat
 * arguments into requests to ctx.schedule and reshapes the entries that come back through
 * modelTask. Tasks that are not found and input errors become plain objects with a code and a
 * message, so the model gets an answer rather than an exception.
 */
import { type Agent, delegationDepthOf } from "@quorvane-ai/kiv-agent";
import type { EditRequest, ListRequest, Miss, RequestedTarget, TaskEntry } from "@quorvane-ai/kiv-schedule";
import { formatScheduleLocalTime, ScheduleInputError } from "@quorvane-ai/kiv-schedule-records";
import type { ToolExecution } from "@quorvane-ai/kiv-tools";
import type { JsonValue } from "@quorvane-ai/kiv-util-values";
import type { Context } from "@quorvane-ai/trellon";

interface TaskArguments {
  readonly title: string;
  readonly prompt: string;
  readonly rrule: string;
  readonly target: "this_session" | "new_once" | "new";
}

interface AgentPresets {
  composedPreset(ctx: Context): string | undefined;
}

const INTERNAL_ERROR = { code: "internal_error", message: "The schedule operation failed." };

/** The schedule, used on behalf of one agent. Its answers are what the model sees. */
export class Caller {
  private readonly ctx: Context;
  private readonly agent: Agent;
  private readonly signal: AbortSignal;

  constructor(ctx: Context, agent: Agent, signal: AbortSignal) {
    this.ctx = ctx;
    this.agent = agent;
    this.signal = signal;
  }

  async create({ title, prompt, rrule, target }: TaskArguments): Promise<object> {
    const request = { title, prompt, timing: { kind: "rrule", rrule } as const, target: this.targetFor(target) };
    return modelTask(await this.ctx.schedule.create(request, this.agent.id, this.signal));
  }

  async list(request: ListRequest): Promise<object> {
    const page = await this.ctx.schedule.list(request);
    return { ...page, items: page.items.map(modelTask) };
  }

  async view(id: string): Promise<object> {
    const found = await this.ctx.schedule.view({ id });
    return "code" in found ? missed(found) : modelTask(found);
  }

  /**
   * Keys for an omitted rrule or target are left out of the request, not set to undefined. The
   * remaining fields, such as id, active and remove, pass through unchanged.
   */
  async edit({ rrule, target, ...rest }: Partial<TaskArguments> & Omit<EditRequest, "target">): Promise<object> {
    const request: EditRequest = {
      ...rest,
      ...(rrule !== undefined && { timing: { kind: "rrule", rrule } }),
      ...(target !== undefined && { target: this.targetFor(target) }),
    };
    const edited = await this.ctx.schedule.edit(request, this.agent.id, this.signal);
    // A miss is told from a task by its code property, so this check has to come before the result
    // is treated as an entry.
    if ("code" in edited) return missed(edited);
    return request.remove ? { id: edited.id, removed: true } : modelTask(edited);
  }

  private targetFor(kind: TaskArguments["target"]): RequestedTarget {
    // The ctx taken here is the agent's own. The presets service is looked up on this.ctx but
    // asked about the agent's context.
    const { id, ctx, session } = this.agent;
    if (kind === "this_session") return { kind: "session", sessionId: id };
    // Presets are optional: without that service agentPreset is undefined, while the working
    // directory is still taken from the session.
    const presets = this.ctx.get("agentPresets") as AgentPresets | undefined;
    return { kind, create: { cwd: session.header.cwd, agentPreset: presets?.composedPreset(ctx) } };
  }
}

/** A failure that the model can act on comes back with its code and message. Any other is only logged. */
export async function runForCaller(
  ctx: Context,
  { agent, signal }: ToolExecution,
  call: (caller: Caller) => Promise<object>,
): Promise<JsonValue> {
  if (agent === undefined) return INTERNAL_ERROR;
  if (delegationDepthOf(agent) > 0) {
    return { code: "subagent_session", message: "A delegated subagent cannot use scheduled tasks." };
  }
  try {
    // The await inside the try matters: returning the bare promise would let a rejection get past
    // the catch below.
    return (await call(new Caller(ctx, agent, signal))) as JsonValue;
  } catch (error) {
    if (error instanceof ScheduleInputError) return { code: error.code, message: error.message };
    // After an abort an error is expected, so it is not logged, though the caller still gets the
    // internal error.
    if (!signal.aborted) ctx.logger.warn(error);
    return INTERNAL_ERROR;
  }
}

/**
 * These fields are withheld from the model. lastDelivery is listed too because modelTask adds it
 * back with three chosen fields, and an entry without a delivery then has no such key.
 */
const HIDDEN = new Set(["involvedSessionIds", "createdAt", "executionActive", "deliveryFloorEndsAt", "lastDelivery"]);

function modelTask(entry: TaskEntry): object {
  const last = entry.lastDelivery;
  return {
    ...Object.fromEntries(Object.entries(entry).filter(([key]) => !HIDDEN.has(key))),
    scheduledAtLocal: formatScheduleLocalTime(entry, entry.scheduledAt),
    ...(last && {
      lastDelivery: {
        scheduledAt: last.scheduledAt,
        deliveredAt: last.deliveredAt,
        targetSessionId: last.targetSessionId,
      },
    }),
  };
}

/**
 * JSON.stringify puts the id in quotes and escapes it, so an empty or odd id remains recognisable
 * in the message.
 */
function missed({ id, code }: Miss): object {
  return { code, message: `There is no scheduled task ${JSON.stringify(id)}.` };
}
