/*
 * Binds the functions of the work package to one context, so that callers use them as methods
 * without passing it. A call goes through the wrapper that `operation` made, which puts the
 * context first and hands back the result, promise or error as it comes. Operations share state
 * through that context: the store, the clock, the held events and the marks for what is just being
 * started. The functions themselves call each other directly with the context, not through this
 * class.
 */
import { calendar } from "./calendar/calendar.ts";
import * as handoffs from "./handoffs/lists.ts";
import { attachHandoffCard, offer, transferTodo } from "./handoffs/offering.ts";
import * as settling from "./handoffs/settling.ts";
import { archive, archiveIdle, unarchive } from "./matters/archiving.ts";
import { promoteAsk, revealQuick } from "./matters/asks.ts";
import * as matters from "./matters/matters.ts";
import { onRunCompleted, run, say, updateSummary } from "./matters/runs.ts";
import { appendEvent, matterView, reviseAttachment, reviseRetrying, timelinePage } from "./matters/timeline.ts";
import { adoptPlan, applySuggestion } from "./planning/adoption.ts";
import { createGoal, listGoals, requireGoal } from "./planning/goals.ts";
import * as plans from "./planning/plans.ts";
import { latestReview, listReviews, saveReview } from "./planning/reviews.ts";
import type { WorkStore } from "./store/work-store.ts";
import { addTodo } from "./todos/add-todo.ts";
import { linkTodoCard, schedule, updateTodo } from "./todos/changes.ts";
import * as pool from "./todos/claim-pool.ts";
import { delegate, endDelegations, linkRunCard, undelegate } from "./todos/delegation.ts";
import { lastActivityOf, recycleTodo, remindIdleTodo, sweepIdleTodos } from "./todos/idle-sweep.ts";
import { inProgress } from "./todos/in-progress.ts";
import * as todos from "./todos/todos.ts";
import { createWorkContext, type WorkContext, type WorkOptions } from "./work-context.ts";

/**
 * The work of one brand. It keeps the invariants of the store, and asks for nobody's rights: whoever acts for a person
 * checks theirs. Each operation is a function over `WorkContext` in the file of its subject, and one line here.
 */
export class Work {
  /**
   * The same store that the operations use. A write made directly on it skips their checks and
   * their events.
   */
  readonly store: WorkStore;
  readonly workspace_id: string;
  private readonly context: WorkContext;

  /**
   * These initializers run before the constructor's body, when `context` is not yet set. That
   * works because `operation` only builds a function here and reads the context when it is called.
   */
  readonly createMatter = this.operation(matters.createMatter);
  readonly getMatter = this.operation(matters.getMatter);
  readonly requireMatter = this.operation(matters.requireMatter);
  readonly requireVisibleMatter = this.operation(matters.requireVisibleMatter);
  readonly listMatters = this.operation(matters.listMatters);
  readonly retitle = this.operation(matters.retitle);
  readonly setModel = this.operation(matters.setModel);
  readonly setStatus = this.operation(matters.setStatus);
  readonly pin = this.operation(matters.pin);
  readonly addParticipant = this.operation(matters.addParticipant);

  readonly appendEvent = this.operation(appendEvent);
  readonly timelinePage = this.operation(timelinePage);
  readonly matterView = this.operation(matterView);
  readonly reviseRetrying = this.operation(reviseRetrying);
  readonly reviseAttachment = this.operation(reviseAttachment);

  readonly revealQuick = this.operation(revealQuick);
  readonly promoteAsk = this.operation(promoteAsk);

  readonly run = this.operation(run);
  readonly say = this.operation(say);
  readonly updateSummary = this.operation(updateSummary);
  readonly onRunCompleted = this.operation(onRunCompleted);

  readonly archiveIdle = this.operation(archiveIdle);
  readonly archive = this.operation(archive);
  readonly unarchive = this.operation(unarchive);

  readonly createTodo = this.operation(todos.createTodo);
  readonly getTodo = this.operation(todos.getTodo);
  readonly requireTodo = this.operation(todos.requireTodo);
  readonly listTodos = this.operation(todos.listTodos);
  readonly inbox = this.operation(todos.inbox);
  readonly splitTodo = this.operation(todos.splitTodo);
  readonly addTodo = this.operation(addTodo);
  readonly updateTodo = this.operation(updateTodo);
  readonly schedule = this.operation(schedule);
  readonly linkTodoCard = this.operation(linkTodoCard);
  readonly delegate = this.operation(delegate);
  readonly undelegate = this.operation(undelegate);
  /**
   * Whoever learns of a run's end has to report it here, as nothing in `delegate` waits for it.
   */
  readonly endDelegations = this.operation(endDelegations);
  readonly linkRunCard = this.operation(linkRunCard);

  readonly poolTodo = this.operation(pool.poolTodo);
  readonly ownPooled = this.operation(pool.ownPooled);
  readonly listPool = this.operation(pool.listPool);
  readonly claimTodo = this.operation(pool.claimTodo);
  readonly addCollaborator = this.operation(pool.addCollaborator);
  readonly inProgress = this.operation(inProgress);
  readonly sweepIdleTodos = this.operation(sweepIdleTodos);
  readonly lastActivityOf = this.operation(lastActivityOf);
  readonly remindIdleTodo = this.operation(remindIdleTodo);
  readonly recycleTodo = this.operation(recycleTodo);

  readonly offer = this.operation(offer);
  readonly transferTodo = this.operation(transferTodo);
  readonly attachHandoffCard = this.operation(attachHandoffCard);
  readonly pendingFor = this.operation(settling.pendingFor);
  readonly acceptHandoff = this.operation(settling.acceptHandoff);
  readonly declineHandoff = this.operation(settling.declineHandoff);
  readonly withdrawHandoff = this.operation(settling.withdrawHandoff);
  readonly expireHandoffs = this.operation(settling.expireHandoffs);
  readonly reassignTodo = this.operation(settling.reassignTodo);
  readonly handoffItems = this.operation(handoffs.handoffItems);
  readonly handoffsTo = this.operation(handoffs.handoffsTo);
  readonly handoffsFrom = this.operation(handoffs.handoffsFrom);
  readonly handoffsDispatchedTo = this.operation(handoffs.handoffsDispatchedTo);
  readonly markHandoffSeen = this.operation(handoffs.markHandoffSeen);

  readonly calendar = this.operation(calendar);
  readonly createGoal = this.operation(createGoal);
  readonly requireGoal = this.operation(requireGoal);
  readonly listGoals = this.operation(listGoals);

  readonly todayRange = this.operation(plans.todayRange);
  readonly todayDate = this.operation(plans.todayDate);
  readonly todayPlan = this.operation(plans.todayPlan);
  readonly planFromDraft = this.operation(plans.planFromDraft);
  readonly getPlan = this.operation(plans.getPlan);
  readonly linkPlanApproval = this.operation(plans.linkPlanApproval);
  readonly deferPlan = this.operation(plans.deferPlan);
  readonly adoptPlan = this.operation(adoptPlan);
  readonly applySuggestion = this.operation(applySuggestion);
  readonly saveReview = this.operation(saveReview);
  readonly listReviews = this.operation(listReviews);
  readonly latestReview = this.operation(latestReview);

  constructor(options: WorkOptions) {
    this.context = createWorkContext(options);
    this.store = this.context.store;
    this.workspace_id = this.context.workspace_id;
  }

  /**
   * Asked anew on each read, since the offset may follow a zone through its clock changes. A copy
   * kept by the caller could be an hour off later.
   */
  get tz_offset_minutes(): number {
    return this.context.tz_offset_minutes;
  }

  now(): string {
    return this.context.now();
  }

  /**
   * Has to be a method: it lives on the prototype, so the field initializers above can already
   * call it. The types of the remaining arguments are taken from `perform`.
   */
  private operation<Args extends unknown[], Result>(
    perform: (work: WorkContext, ...args: Args) => Result,
  ): (...args: Args) => Result {
    // The arrow function keeps `this`, so an operation still works when it is passed on by itself
    // as a callback. Reading `this.context` outside of it would bind undefined.
    return (...args) => perform(this.context, ...args);
  }
}
