/** Hands out isolation keys: contexts that carry the same key for a service name see the same service. */
export class Realm {
  private readonly keys = new Map<string, symbol>();
  private readonly suffix: string;

  constructor(suffix: string) {
    this.suffix = suffix;
  }

  get size(): number {
    return this.keys.size;
  }

  /** The label's key. One that was never created is answered with a key that nothing else has. */
  access(label: string, create = false): symbol {
    const key = this.keys.get(label) ?? Symbol(`${label}${this.suffix}`);
    if (create) this.keys.set(label, key);
    return key;
  }

  delete(label: string): boolean {
    return this.keys.delete(label);
  }
}

/** The realm whose labels all entries share. */
export class GlobalRealm extends Realm {
  constructor() {
    super("");
  }
}

/** The realm of one entry. */
export class LocalRealm extends Realm {
  constructor(entryId: string) {
    super(`#${entryId}`);
  }
}
