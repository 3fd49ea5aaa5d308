const MOST_SUFFIXES = 8;

// Longer forms stand before the shorter ones that they end with.
const CJK_SUFFIXES = [
  "集团股份有限公司",
  "股份有限公司",
  "有限责任公司",
  "集团有限公司",
  "有限公司",
  "集团公司",
  "分公司",
  "公司",
  "集团",
  "株式会社",
  "有限会社",
  "合同会社",
  "주식회사",
  "유한회사",
];

// With points taken out, "Co., Ltd." reads "co ltd" and "S.p.A." reads "s p a".
const LATIN_SUFFIXES = [
  "gmbh & co kg",
  "company limited",
  "private limited",
  "co limited",
  "pte ltd",
  "pty ltd",
  "pvt ltd",
  "co ltd",
  "l l c",
  "s a s",
  "s p a",
  "s r l",
  "a g",
  "b v",
  "n v",
  "s a",
  "incorporated",
  "corporation",
  "company",
  "limited",
  "corp",
  "gmbh",
  "sarl",
  "inc",
  "llc",
  "llp",
  "ltd",
  "plc",
  "sas",
  "srl",
  "ag",
  "bv",
  "co",
  "kg",
  "nv",
  "oy",
  "sa",
].map((suffix) => suffix.split(" "));

/** One key for the ways in which a company's name is written. */
export function normalizeCompanyName(raw: string): string {
  let name = toHalfWidth(raw)
    .toLowerCase()
    .replace(/[,.、·]/g, " ")
    .replace(/\s+/g, " ")
    .trim();
  for (let pass = 0; pass < MOST_SUFFIXES; pass += 1) {
    const stripped = stripOneSuffix(name);
    if (stripped === name) break;
    name = stripped;
  }
  return name.replace(/[\s()[\]{}<>\-_'"&/\\|]/g, "");
}

/** The name without one legal form at its end, as long as something stays before it. */
export function stripOneSuffix(name: string): string {
  if (CJK_SUFFIXES.includes(name)) return name;
  const ending = CJK_SUFFIXES.find((suffix) => name.endsWith(suffix));
  if (ending !== undefined) return name.slice(0, -ending.length).trim();
  const words = name.split(" ").filter((word) => word !== "");
  const form = LATIN_SUFFIXES.find(
    (suffix) => words.length > suffix.length && suffix.every((word, index) => word === words.at(index - suffix.length)),
  );
  return form ? words.slice(0, -form.length).join(" ") : name;
}

function toHalfWidth(text: string): string {
  return text
    .replace(/[\uff01-\uff5e]/g, (character) => String.fromCharCode(character.charCodeAt(0) - 0xfee0))
    .replaceAll("\u3000", " ");
}
