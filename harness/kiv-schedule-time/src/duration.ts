export interface DurationParts {
  readonly days: number;
  readonly hours: number;
  readonly minutes: number;
  readonly seconds: number;
}

/** Time that has passed. It knows no calendar: a day has 24 hours. */
export class Duration {
  readonly milliseconds: number;

  private constructor(milliseconds: number) {
    this.milliseconds = milliseconds;
  }

  static fromMilliseconds(milliseconds: number): Duration {
    if (!Number.isFinite(milliseconds) || milliseconds < 0) {
      throw new RangeError(`a duration must be finite and not negative: ${milliseconds} ms`);
    }
    return new Duration(milliseconds);
  }

  /** In whole units. A fraction of a second is dropped. */
  decompose(): DurationParts {
    const seconds = Math.floor(this.milliseconds / 1000);
    return {
      days: Math.floor(seconds / 86_400),
      hours: Math.floor(seconds / 3600) % 24,
      minutes: Math.floor(seconds / 60) % 60,
      seconds: seconds % 60,
    };
  }
}
