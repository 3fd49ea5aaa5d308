/** Endings that say what kind of thing it is, not which one. Longer ones stand before those that they end in. */
const NAME_SUFFIXES = ["有限公司", "公司", "旗舰店", "专营店", "专卖店", "店铺", "品牌", "官方"];

const FULL_WIDTH_OFFSET = 0xfee0;

/** What is left of a name when the ways of writing it are taken away. */
export function normalizeName(raw: string): string {
  let name = toHalfWidth(raw)
    .toLowerCase()
    .replace(/[\s\-_·．.]+/g, "");
  for (let before = ""; before !== name;) {
    before = name;
    for (const suffix of NAME_SUFFIXES) {
      if (name.length > suffix.length && name.endsWith(suffix)) name = name.slice(0, -suffix.length);
    }
  }
  return name;
}

export function toHalfWidth(text: string): string {
  return text.replace(/[！-～]/g, (wide) => String.fromCharCode(wide.charCodeAt(0) - FULL_WIDTH_OFFSET));
}
