/** Values in the order in which they came. Whoever appended one can take it back. */
export class AnonymousEntries<T> {
  private readonly entries = new Set<{ readonly value: T }>();

  /** The undo removes this very entry, however many equal values there are and however often it is called. */
  append(value: T): () => void {
    const entry = { value };
    this.entries.add(entry);
    return () => void this.entries.delete(entry);
  }

  /** A list of its own, so that a loop over it may append and remove. */
  values(): T[] {
    return Array.from(this.entries, (entry) => entry.value);
  }

  isEmpty(): boolean {
    return this.entries.size === 0;
  }
}

export interface NamedEntry<T> {
  readonly name: string;
  readonly value: T;
  /** Grows with each insertion into the table. */
  readonly order: number;
}

/** Values by name, in the order in which they came. A taken name is refused with the error that `duplicateError` makes. */
export class NamedEntries<T> {
  private readonly entries = new Map<string, NamedEntry<T>>();
  private readonly duplicateError: (name: string) => Error;
  private inserted = 0;

  constructor(duplicateError: (name: string) => Error) {
    this.duplicateError = duplicateError;
  }

  /** The undo removes this very entry; a later one of the same name stays. */
  insert(name: string, value: T): () => void {
    if (this.entries.has(name)) throw this.duplicateError(name);
    const entry = { name, value, order: this.inserted++ };
    this.entries.set(name, entry);
    return () => {
      if (this.entries.get(name) === entry) this.entries.delete(name);
    };
  }

  get(name: string): T | undefined {
    return this.entries.get(name)?.value;
  }

  has(name: string): boolean {
    return this.entries.has(name);
  }

  /** A list of its own, so that a loop over it may insert and remove. */
  values(): NamedEntry<T>[] {
    return [...this.entries.values()];
  }

  isEmpty(): boolean {
    return this.entries.size === 0;
  }
}
