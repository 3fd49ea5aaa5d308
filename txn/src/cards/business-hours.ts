import { HOUR_MS } from "@plenvaro/contracts/durations";

const OPENS = 9;
const CLOSES = 18;

/** Counts the hours that begin between the two times and lie in a working day, in whole steps from the first time. */
export function businessHoursBetween(from: string, to: string, tzOffsetMinutes: number): number {
  const end = Date.parse(to);
  let hours = 0;
  for (let step = Date.parse(from); step < end; step += HOUR_MS) {
    const local = new Date(step + tzOffsetMinutes * 60_000);
    const isWeekday = local.getUTCDay() >= 1 && local.getUTCDay() <= 5;
    if (isWeekday && local.getUTCHours() >= OPENS && local.getUTCHours() < CLOSES) hours += 1;
  }
  return hours;
}

export function hoursBetween(from: string, to: string): number {
  return (Date.parse(to) - Date.parse(from)) / HOUR_MS;
}
