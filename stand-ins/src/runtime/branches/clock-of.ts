const CLOCK = /(上午|早上|中午|下午|晚上)?\s?(\d{1,2})\s?[点:：时]\s?(半|\d{1,2})?/;

/** The time of day that a text names, as HH:MM:SS. Without one it is nine in the morning. */
export function clockOf(text: string): string {
  const [, period, digits, rest] = CLOCK.exec(text) ?? [];
  if (digits === undefined) return "09:00:00";
  const minute = rest === "半" ? 30 : Number(rest ?? 0);
  return [Math.min(hourOf(period, Number(digits)), 23), Math.min(minute, 59), 0]
    .map((part) => String(part).padStart(2, "0"))
    .join(":");
}

function hourOf(period: string | undefined, hour: number): number {
  if (period === "晚上" && hour === 12) return 0;
  const isLater = period === "下午" || period === "晚上" || (period === "中午" && hour < 11);
  return isLater && hour < 12 ? hour + 12 : hour;
}
