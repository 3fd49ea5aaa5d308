import { WorkError } from "../work-error.ts";

/** As callers may give it: an optional member may also be there as undefined. */
export type Loose<Members> = {
  [Name in keyof Members]: Members[Name] | (undefined extends Members[Name] ? undefined : never);
};

type Given<Members> = { [Name in keyof Members as undefined extends Members[Name] ? never : Name]: Members[Name] } & {
  [Name in keyof Members as undefined extends Members[Name] ? Name : never]?: Exclude<Members[Name], undefined>;
};

/** Without the members that have no value, which a record leaves out. */
export function given<const Members extends object>(members: Members): Given<Members> {
  return Object.fromEntries(Object.entries(members).filter(([, value]) => value !== undefined)) as Given<Members>;
}

export function cleanTitle(text: string): string {
  const title = text.replaceAll(/\s+/g, " ").trim();
  if (title === "") throw new WorkError("invalid_input", "标题不能是空的");
  return title;
}
