/** Its ids hold the time, a counter and a random part, so those of one factory sort in the order of their making. */
export function makeIdFactory(random: () => number, now: () => string): (prefix: string) => string {
  let sequence = 0;
  return (prefix) => {
    sequence += 1;
    return `${prefix}_${base36(Date.parse(now()), 9)}${base36(sequence, 3)}${base36(Math.floor(random() * 36 ** 6), 6)}`;
  };
}

function base36(value: number, width: number): string {
  return value.toString(36).padStart(width, "0");
}
