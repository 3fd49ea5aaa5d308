import { textOf } from "../text/lenient.ts";

/** The shortest password that a cloud account accepts. */
export const CLOUD_PASSWORD_MIN = 8;

const LONG_PASSWORD = 12;
const STRONGEST = 4;

/** For the meter of the sign-up form: 0 is too short to be accepted, 4 is the best. */
export function passwordStrength(password: string): number {
  const text = textOf(password);
  if (text.length < CLOUD_PASSWORD_MIN) return 0;
  const merits = [
    text.length >= LONG_PASSWORD,
    /[a-z]/.test(text) && /[A-Z]/.test(text),
    /\d/.test(text),
    /[^A-Za-z\d]/.test(text),
  ];
  return Math.min(STRONGEST, 1 + merits.filter(Boolean).length);
}
