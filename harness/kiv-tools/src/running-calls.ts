/** Counts what runs at once, and waits until there is room for more. */
export class RunningCalls {
  private count = 0;
  private wake: () => void = () => {};

  add(call: Promise<unknown>): void {
    this.count += 1;
    const end = (): void => {
      this.count -= 1;
      this.wake();
    };
    call.then(end, end);
  }

  /** Only one caller at a time may wait. */
  async untilAtMost(limit: number): Promise<void> {
    while (this.count > limit) {
      await new Promise<void>((resolve) => {
        this.wake = resolve;
      });
    }
  }
}
