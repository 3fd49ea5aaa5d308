const BASE = 32;
const LENGTH = 10;

/** Makes ids: a prefix, the time, chance, and a digit that keeps apart what is made in one moment. */
export function createIdFactory(now: () => string, random: () => number): (prefix: string) => string {
  let sequence = 0;
  return (prefix) => {
    const time = (Date.parse(now()) || 0).toString(BASE).padStart(LENGTH, "0");
    let chance = "";
    while (chance.length < LENGTH) chance += Math.floor((random() * BASE) % BASE).toString(BASE);
    sequence = (sequence + 1) % BASE;
    return `${prefix}_${time}${chance}${sequence.toString(BASE)}`;
  };
}
