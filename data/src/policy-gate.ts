import type { Actor } from "./access.ts";

export type PolicyRule = readonly [assignment_id: string, domain: string, op: string];

/** Whether there is such a rule. */
export type Enforcer = (...request: PolicyRule) => boolean;

/** A rule for each operation of each grant, once, in the order in which they are first met. */
export function compilePolicies({ assignment_id, grants }: Actor): PolicyRule[] {
  const rules = grants.flatMap(({ domain, ops }) => ops.map((op): PolicyRule => [assignment_id, domain, op]));
  return [...new Map(rules.map((rule) => [keyOf(rule), rule])).values()];
}

/** Tells whether an assignment has anything to do with a domain, before a record is looked at. */
export class PolicyGate {
  /** An actor never changes: other grants make another actor. */
  private readonly enforcers = new WeakMap<Actor, Enforcer>();

  /** Any one of the operations will do. */
  allows(actor: Actor, domain: string, ops: readonly string[]): boolean {
    const enforce = this.enforcerFor(actor);
    return ops.some((op) => enforce(actor.assignment_id, domain, op));
  }

  enforcerFor(actor: Actor): Enforcer {
    const known = this.enforcers.get(actor);
    if (known) return known;
    const rules = new Set(compilePolicies(actor).map(keyOf));
    const enforcer: Enforcer = (...request) => rules.has(keyOf(request));
    this.enforcers.set(actor, enforcer);
    return enforcer;
  }
}

function keyOf(rule: PolicyRule): string {
  return JSON.stringify(rule);
}
