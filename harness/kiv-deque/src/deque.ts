const MIN_CAPACITY = 16;

/** A queue open at both ends, in a ring buffer that doubles when it is full and halves when it is a quarter full. */
export class Deque<T> {
  private slots: (T | undefined)[] = Array.from({ length: MIN_CAPACITY });
  private front = 0;
  private count = 0;

  get size(): number {
    return this.count;
  }

  pushBack(value: T): void {
    if (this.count === this.slots.length) this.resize(this.count * 2);
    this.slots[this.slotAt(this.count)] = value;
    this.count++;
  }

  /** Removes the value at the front; undefined when the queue is empty. */
  popFront(): T | undefined {
    if (this.count === 0) return undefined;
    const value = this.slots[this.front];
    // An emptied slot must not keep its value alive.
    this.slots[this.front] = undefined;
    this.front = this.slotAt(1);
    this.count--;
    if (this.slots.length > MIN_CAPACITY && this.count <= this.slots.length / 4) this.resize(this.slots.length / 2);
    return value;
  }

  /** Capacities are powers of two, so the mask wraps a position around the ring. */
  private slotAt(position: number): number {
    return (this.front + position) & (this.slots.length - 1);
  }

  private resize(capacity: number): void {
    const moved: (T | undefined)[] = Array.from({ length: capacity });
    for (let position = 0; position < this.count; position++) moved[position] = this.slots[this.slotAt(position)];
    this.slots = moved;
    this.front = 0;
  }
}
