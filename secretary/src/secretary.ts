/*
 * Gathers the secretary's operations behind one object, each bound to a single context that holds
 * the options, the store, the clock and the id factory. A call on a member goes straight to the
 * function it wraps, with that context put first, so all of them work on the same store.
 */
import { checkAgenda, checkAgendaFor } from "./agenda/agenda.ts";
import { brief } from "./agenda/brief.ts";
import { meet } from "./agenda/meet.ts";
import { ownProfile, profile, profileFor, updateProfile, visibleFields } from "./profile/profiles.ts";
import { ask } from "./questions/ask.ts";
import { asked, releaseAnswer } from "./questions/asked.ts";
import { namingFor } from "./questions/facts.ts";
import { route } from "./routing/route.ts";
import { createSecretaryContext, type SecretaryContext, type SecretaryOptions } from "./secretary-context.ts";
import type { SecretaryStore } from "./secretary-store.ts";

/**
 * The secretary of every member of one brand. An operation that takes a viewer tells only what that viewer may learn.
 * Whoever calls it sees to it that both people are members.
 */
export class Secretary {
  readonly workspace_id: string;
  readonly store: SecretaryStore;
  private readonly context: SecretaryContext;

  readonly profile = this.operation(profile);
  readonly ownProfile = this.operation(ownProfile);
  readonly visibleProfile = this.operation(profileFor);
  readonly visibleFields = this.operation(visibleFields);
  readonly namingFor = this.operation(namingFor);
  readonly updateProfile = this.operation(updateProfile);

  readonly ask = this.operation(ask);
  readonly asked = this.operation(asked);
  readonly releaseAnswer = this.operation(releaseAnswer);

  readonly checkAgenda = this.operation(checkAgenda);
  readonly checkAgendaFor = this.operation(checkAgendaFor);
  readonly meet = this.operation(meet);
  readonly brief = this.operation(brief);

  readonly route = this.operation(route);

  constructor(options: SecretaryOptions) {
    this.context = createSecretaryContext(options);
    this.workspace_id = this.context.workspace_id;
    this.store = this.context.store;
  }

  get tz_offset_minutes(): number {
    // Worked out anew on each read, so an offset given as a function follows a clock change.
    return this.context.localNow().tz_offset_minutes;
  }

  private operation<Args extends unknown[], Result>(
    perform: (secretary: SecretaryContext, ...args: Args) => Result,
  ): (...args: Args) => Result {
    // The context is read when the call comes, not when the member is made. Field initializers run
    // before the constructor body, so at that point `this.context` is still unset, and binding its
    // value early would hand undefined to each operation. The arrow keeps `this`, so a member also
    // works when passed on as a bare function.
    return (...args) => perform(this.context, ...args);
  }
}
