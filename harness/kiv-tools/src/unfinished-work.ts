const nobody = {};

/** What calls have left running: tools that don't heed their signal go on when their call has long had its result. */
export class UnfinishedWork {
  private readonly byOwner = new WeakMap<object, Set<Promise<unknown>>>();

  add(owner: object | undefined, work: Promise<unknown>): void {
    const unfinished = this.of(owner);
    unfinished.add(work);
    const end = (): void => void unfinished.delete(work);
    work.then(end, end);
  }

  /** Settles when nothing of the owner's is left. Answers with nothing when that is so already. */
  end(owner: object | undefined): Promise<unknown> | undefined {
    const unfinished = this.of(owner);
    return unfinished.size === 0 ? undefined : Promise.allSettled(unfinished).then(() => this.end(owner));
  }

  private of(owner: object = nobody): Set<Promise<unknown>> {
    const known = this.byOwner.get(owner);
    if (known) return known;
    const unfinished = new Set<Promise<unknown>>();
    this.byOwner.set(owner, unfinished);
    return unfinished;
  }
}
