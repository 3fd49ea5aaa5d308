export type { SupportCalendar } from "./calendar.ts";
