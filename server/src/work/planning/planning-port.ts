/*
 * Answers a person's requests about goals, calendar, daily plans, work hours and reviews. Each
 * method takes the actor and passes on their `person_id`, or the whole actor, so the answers are
 * about that person. The methods keep no state of their own: they gather inputs from `desk.work`,
 * the work hours store and the helpers for goals, calendar and cards, then leave the computing to
 * `work` or to pure-looking functions such as `battleReport` and `proposeSlots`. The home view
 * runs the handoff sweep before it reads anything.
 */
import type { HomeView, PlanningPort } from "@plenvaro/api";
import type { Actor } from "@plenvaro/contracts";
import { battleReport, proposeSlots, UNFINISHED, WorkError, type TimeRange, type Work } from "@plenvaro/work";
import type { DeskContext } from "../desk-context.ts";
import type { Handoffs } from "../handoffs/handoffs.ts";
import { outcomesIn, waitingCards } from "../own-cards.ts";
import type { WorkHoursStore } from "../preferences.ts";
import { createGoal, currentProgress, goalTreeOf } from "./goals.ts";
import { calendarOf } from "./own-calendar.ts";
import { createReview } from "./reviews.ts";

export function createPlanningPort(
  desk: DeskContext,
  hours: WorkHoursStore,
  handoffs: Pick<Handoffs, "sweep">,
): PlanningPort {
  const { brand, work } = desk;

  // Guards the methods that take a plan id from outside. Someone else's plan fails with the same
  // `not_found` as an unknown id, so the error doesn't reveal that it exists.
  function ownPlanId({ person_id }: Actor, id: string): string {
    if (work.getPlan(id)?.person_id === person_id) return id;
    throw new WorkError("not_found", `没有这份每日计划：${id}`);
  }

  return {
    async home(actor) {
      await handoffs.sweep();
      return homeOf(desk, actor);
    },

    goals: (actor) => goalTreeOf(desk, actor),
    createGoal: (actor, goal) => createGoal(desk, actor, goal),

    // Without a range the calendar covers today. `include_done` travels inside the range argument,
    // while `layers` stays separate.
    calendar: (actor, { range = work.todayRange(), layers, include_done }) =>
      calendarOf(desk, actor, { ...range, include_done }, layers),

    async proposeSlots(actor, { from, to, todo_ids, tz_offset_minutes = work.tz_offset_minutes }) {
      const items = await calendarOf(desk, actor, { from, to }, ["meeting", "todo"]);
      const named = [...new Set(todo_ids)].flatMap((id) => work.getTodo(id) ?? []);
      const todos = named.filter(({ owner }) => owner === actor.person_id);
      const search = { from, to, now: work.now(), tz_offset_minutes, hours: hours.get(actor.person_id) };
      return proposeSlots({ ...search, todos, items });
    },

    workHours: ({ person_id }) => hours.get(person_id),
    setWorkHours: ({ person_id }, given) => hours.set(person_id, given),

    // Goals and meetings are awaited before `work.todayPlan` is called, so a failure in either
    // means that it never runs. The actor's assignment serves both as the position and as the one
    // to delegate to.
    todayPlan: async (actor, refresh) =>
      work.todayPlan({
        person_id: actor.person_id,
        goals: await currentProgress(desk, actor),
        today_meetings: await calendarOf(desk, actor, work.todayRange(), ["meeting"]),
        cards_waiting: waitingCards(brand, actor.person_id).length,
        position_id: actor.assignment_id,
        delegate_to: actor.assignment_id,
        refresh,
      }),

    // `ownPlanId` is evaluated first, so a foreign plan throws before anything is adopted.
    adoptPlan: (actor, id, selected_ids) => work.adoptPlan(ownPlanId(actor, id), { by: actor.person_id, selected_ids }),
    deferPlan: (actor, id) => work.deferPlan(ownPlanId(actor, id)),

    createReview: (actor, kind) => createReview(desk, actor, kind),
    // `person_id` comes after the spread, so a query can't ask for another person's reviews.
    reviews: ({ person_id }, query) => work.listReviews({ ...query, person_id }),
  };
}

async function homeOf(desk: DeskContext, actor: Actor): Promise<HomeView> {
  const { brand, work } = desk;
  const { person_id } = actor;
  // Taken once, so that the report, the timeline and the counts all speak of the same day.
  const today = work.todayRange();
  const review = work.latestReview(person_id, "day");
  const plan = work.store.findPlan(brand.id, person_id, work.todayDate());
  // `review` and `plan` are spread in only when found; otherwise the keys are absent, not
  // undefined.
  return {
    goals: await currentProgress(desk, actor),
    report: battleReport(outcomesIn(brand, person_id, today)),
    today: {
      timeline: await calendarOf(desk, actor, today),
      due: { ...dueCounts(work, person_id, today), cards_waiting: waitingCards(brand, person_id).length },
    },
    ...(review && { review }),
    ...(plan && { plan }),
  };
}

/** Asked by time, the store would walk through all the finished todos of past years. The unfinished ones are few. */
function dueCounts(work: Work, owner: string, today: TimeRange): { todos: number; overdue: number } {
  const [from, to] = [Date.parse(today.from), Date.parse(today.to)];
  const unfinished = work.listTodos({ owner, status: UNFINISHED });
  const times = unfinished.map(({ scheduled, due }) => Date.parse(scheduled?.start ?? due ?? ""));
  return {
    todos: times.filter((time) => time >= from && time < to).length,
    overdue: times.filter((time) => time < from).length,
  };
}
