import { HarnessError } from "@quorvane-ai/kiv-error";
import { defineTool, ToolContextUnavailableError, type ValueOf } from "@quorvane-ai/kiv-tools";
import { type Resolved, Schema } from "@quorvane-ai/plaxen";
import type { Context } from "@quorvane-ai/trellon";

export const name = "tool-todo";
export const inject = ["tools"];

export const Config = Schema.object({
  allowParallelInProgress: Schema.boolean().default(false).description("Lets several items be in progress at once."),
}).default({});

const ITEM_SCHEMA = {
  type: "object",
  properties: {
    content: { type: "string", required: true, description: "The step, in one short line." },
    status: { type: "string", required: true, enum: ["pending", "in_progress", "completed"] },
  },
} as const;

type Todo = ValueOf<typeof ITEM_SCHEMA>;

/**
 * All refusals of a list share this code; only the message tells which rule was broken.
 */
class TodoError extends HarnessError {
  constructor(message: string) {
    super(message, "INVALID_TODOS");
  }
}

/** Lets an agent keep a checklist in its session's log, where clients show it. */
export function apply(ctx: Context, { allowParallelInProgress }: Resolved<typeof Config>): void {
  const todos = { type: "array", items: ITEM_SCHEMA, required: true } as const;
  ctx.tools.register(
    defineTool({
      name: "todo_write",
      description:
        "Keeps your checklist for work of several steps, which the user can see. Each call replaces the whole list. " +
        "Mark an item in_progress when you begin it, and completed as soon as it is done." +
        (allowParallelInProgress ? "" : " At most one item may be in_progress."),
      parameters: { todos },
      output: {
        schema: { type: "object", properties: { todos } },
        render: (_, list) => [{ type: "text", text: summaryOf(list.todos) }],
      },
      execute(args, { agent }) {
        if (!agent) throw new ToolContextUnavailableError("todo_write needs an agent, whose session keeps the list");
        const list = { todos: toTodoList(args.todos, allowParallelInProgress) };
        agent.session.append("todo/write", list);
        return list;
      },
    }),
  );
}

/**
 * Trimming comes first, so that blanks can't hide a duplicate: `" a "` and `"a"` both become
 * `"a"`, and the second is refused. An empty list passes and so clears the checklist. The caller's
 * items stay as they are.
 */
function toTodoList(items: readonly Todo[], allowParallel: boolean): Todo[] {
  const todos = items.map(({ content, status }) => ({ content: content.trim(), status }));
  const seen = new Set<string>();
  for (const { content } of todos) {
    if (content === "") throw new TodoError("invalid todo: `content` must be a non-empty string");
    if (seen.has(content)) throw new TodoError(`invalid todos: duplicate content ${JSON.stringify(content)}`);
    seen.add(content);
  }
  const begun = countOf(todos, "in_progress");
  // The setting lifts this one rule and no other. Without it, no item or one item in progress is
  // fine, and two are refused.
  if (begun > 1 && !allowParallel) {
    throw new TodoError(`invalid todos: at most one task may be in_progress (got ${begun})`);
  }
  return todos;
}

function summaryOf(todos: readonly Todo[]): string {
  // A status without items is counted too: a single item in progress gives `0 pending, 1
  // in_progress, 0 completed`.
  const counts = ITEM_SCHEMA.properties.status.enum.map((status) => `${countOf(todos, status)} ${status}`);
  return `Todo list updated: ${counts.join(", ")}.`;
}

function countOf(todos: readonly Todo[], wanted: Todo["status"]): number {
  return todos.filter(({ status }) => status === wanted).length;
}
