const BASE = 32;
const LENGTH = 10;

/** Makes ids: a prefix, the time, random digits, and a sequence digit for ids of the same millisecond. */
export function createIdFactory(now: () => string, random: () => number): (prefix: string) => string {
  let sequence = 0;
  return (prefix) => {
    const time = (Date.parse(now()) || 0).toString(BASE).padStart(LENGTH, "0");
    let digits = "";
    while (digits.length < LENGTH) digits += Math.floor((random() * BASE) % BASE).toString(BASE);
    sequence = (sequence + 1) % BASE;
    return `${prefix}_${time}${digits}${sequence.toString(BASE)}`;
  };
}
