/** An ordered list from which each insertion can be taken back, even when the same value was inserted twice. */
export class DisposableList<T> {
  private values = new Map<number, T>();
  private counter = 0;

  get length(): number {
    return this.values.size;
  }

  push(value: T): () => boolean {
    this.counter += 1;
    const insertion = this.counter;
    this.values.set(insertion, value);
    return () => this.values.delete(insertion);
  }

  unshift(value: T): () => boolean {
    this.counter += 1;
    const insertion = this.counter;
    this.values = new Map([[insertion, value], ...this.values]);
    return () => this.values.delete(insertion);
  }

  /** Removes the latest insertion of the value. */
  delete(value: T): boolean {
    const insertions = [...this.values].filter(([, candidate]) => candidate === value).map(([insertion]) => insertion);
    return this.values.delete(Math.max(...insertions));
  }

  /** Empties the list and returns its values, the one inserted last first. */
  clear(): T[] {
    const entries = [...this.values].sort(([a], [b]) => b - a);
    this.values.clear();
    return entries.map(([, value]) => value);
  }

  [Symbol.iterator](): Iterator<T, undefined> {
    return this.values.values();
  }
}
