/** The dotted path of an autonomy tag. A level that holds a dot is a whole path already. */
export function composeTagKey(l1: string, l2?: string, l3?: string): string {
  return [l2, l3].reduce<string>((parent, level) => {
    const name = level?.trim() ?? "";
    if (name === "") return parent;
    return name.includes(".") ? name : `${parent}.${name}`;
  }, l1.trim());
}
