import { cutCharacters } from "@plenvaro/contracts/text";
import { findInProgressSimilar } from "@plenvaro/work";
import { namingFor } from "../questions/facts.ts";
import type { SecretaryContext } from "../secretary-context.ts";
import { asRun, cleanWords } from "../secretary-run.ts";
import { type Holder, holdersShownTo, routeTask, type RouteVerdict } from "./route-task.ts";

export interface RouteRequest {
  person_id: string;
  assignment_id: string;
  text: string;
}

/** Something that the brand has built already, and that may do the job. */
export interface ExistingTool {
  id: string;
  title: string;
}

export interface PooledTask {
  title: string;
  note: string;
  /** The ids of the work under way that it resembles. */
  similar_to: string[];
}

interface SimilarWork {
  id: string;
  title: string;
  owner: string;
  owner_label: string;
}

export interface RouteOutcome extends Omit<RouteVerdict, "role"> {
  existing_tools: ExistingTool[];
  similar_in_progress: SimilarWork[];
  run_id: string;
  role_id?: string;
  role_name?: string;
  /** The owner's assignment. Like `owner`, absent where the holder hides their positions. */
  position_id?: string;
  owner?: string;
  claim_item_id?: string;
  todo_id?: string;
}

const TITLE_LENGTH = 60;
const SIMILAR_SHOWN = 5;

/** Tells whose business a text is. A task for a known role also goes into the claim pool, and a holder gets a card. */
export function route(secretary: SecretaryContext, request: RouteRequest): Promise<RouteOutcome> {
  const { options } = secretary;
  const { person_id, assignment_id } = request;
  return asRun(secretary, { assignment_id }, async (run_id) => {
    const text = cleanWords(request.text, "要交出去的事是空的");
    const { role, ...verdict } = routeTask(text, options.roleProfiles?.() ?? []);
    const similar_in_progress = similarWork(secretary, person_id, text);
    const existing_tools = (await options.existingTools?.(person_id, text)) ?? [];
    const outcome = { ...verdict, existing_tools, similar_in_progress, run_id };
    if (!role) return outcome;

    const [shown] = holdersShownTo(secretary, person_id, role);
    const decided = {
      ...outcome,
      role_id: role.role_id,
      role_name: role.role_name,
      ...(shown && { owner: shown.person_id, position_id: shown.position_id }),
    };
    if (verdict.kind === "question") return decided;
    const task = { title: titleOf(text), note: text, similar_to: similar_in_progress.map(({ id }) => id) };
    return { ...decided, ...(await handOut(secretary, person_id, task, shown ?? role.positions[0])) };
  });
}

/** Hidden work is left out before the comparison: a hit would let its title be guessed word by word. */
function similarWork(secretary: SecretaryContext, viewer: string, text: string): SimilarWork[] {
  const { now, tz_offset_minutes } = secretary.localNow();
  const pool = secretary.options.inProgress?.().filter(namingFor(secretary, viewer)) ?? [];
  return findInProgressSimilar({ subject: { title: text, at: now }, pool, tz_offset_minutes })
    .slice(0, SIMILAR_SHOWN)
    .map(({ id, title, owner }) => ({ id, title, owner, owner_label: secretary.nameOf(owner) }));
}

async function handOut(
  { options, nameOf }: SecretaryContext,
  from: string,
  task: PooledTask,
  holder: Holder | undefined,
) {
  const { todo_id, is_claimed } = options.poolTask(task);
  if (is_claimed || !holder) return { todo_id };
  const warning = task.similar_to.length > 0 ? "有人手上有类似的事，认之前看一眼。" : "";
  const claim_item_id = await options.createClaim({
    form: "task",
    payload: { todo_id, position_id: holder.position_id },
    to: holder.person_id,
    dedupe: todo_id,
    title: `${nameOf(from)} 有件事像是你的：${task.title}`,
    summary: `${task.note}\n\n${warning}认了就归你；不认就留在待认领池里。`,
  });
  return { todo_id, claim_item_id };
}

function titleOf(text: string): string {
  return cutCharacters(text.replaceAll(/\s+/g, " "), TITLE_LENGTH);
}
