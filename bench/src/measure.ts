/** A speed, judged as the time of `work` against the time of `floor`, both taken in the same run. */
export interface Measure {
  name: string;
  /** The greatest ratio that is still good. */
  limit: number;
  /** Sets up both sides. What it builds is not timed. */
  prepare(): Race | Reading | Promise<Race | Reading>;
}

export interface Race {
  floor(): unknown;
  work(): unknown;
  /** Fewer than usual, for sides that take seconds. One round warms those up. */
  rounds?: number;
  /** Ends what `prepare` started. */
  end?(): unknown;
}

/** For what is no duration, such as memory, or takes too long for many rounds: it finds its ratio itself. */
export interface Reading {
  ratio(): Promise<number>;
  end?(): unknown;
}

const ROUNDS = 15;
const WARM_UP_ROUNDS = 3;

/** The ratio of the medians. The sides take turns, so that a busy moment of the machine meets both. */
export async function ratioOf(race: Race | Reading): Promise<number> {
  if ("ratio" in race) return race.ratio();
  const floorTimes: number[] = [];
  const workTimes: number[] = [];
  const [warmUp, rounds] = race.rounds ? [1, race.rounds] : [WARM_UP_ROUNDS, ROUNDS];
  for (let round = -warmUp; round < rounds; round += 1) {
    const floorTime = await timeOf(() => race.floor());
    const workTime = await timeOf(() => race.work());
    if (round < 0) continue;
    floorTimes.push(floorTime);
    workTimes.push(workTime);
  }
  return median(workTimes) / median(floorTimes);
}

async function timeOf(side: () => unknown): Promise<number> {
  const start = performance.now();
  const result = side();
  if (result instanceof Promise) await result;
  return performance.now() - start;
}

function median(times: number[]): number {
  return times.sort((a, b) => a - b)[Math.floor(times.length / 2)] ?? Number.NaN;
}
