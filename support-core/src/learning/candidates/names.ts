import { anyOf } from "@plenvaro/contracts/text";
import { partsOf } from "./mail-parts.ts";

export const LATIN_NAME: RegExp = /\p{Lu}[\p{L}'’-]+/gu;
const CHINESE_NAME = /(?<=^|[\s，,]|亲爱的|尊敬的)(?!亲爱的|尊敬的)[\u4e00-\u9fff]{2,4}(?=$|[\s，,])/gu;
const NO_NAME =
  /^(?:mr|mrs|ms|miss|dr|sir|madam|herr|frau|monsieur|madame|señora?|signora?|senhora?|there|all|team|everyone|customer|support|service|kunden?|客服|客户|亲爱的?|团队)$/i;
const INTRODUCTION = new RegExp(
  anyOf(
    /\b(?:my name is|my name['’]s|this is|i am|i['’]m|call me)\s/,
    /\b(?:mein name ist|ich hei(?:ß|ss)e|ich bin|je m['’]appelle|mon nom est|je suis)\s/,
    /\b(?:me llamo|mi nombre es|soy|mi chiamo|il mio nome [eè]|sono|meu nome [eé]|me chamo|sou(?: [ao])?)\s/,
  ),
  "gi",
);
const FULL_NAME = /^(?:\p{Lu}(?:\.|[\p{L}'’-]*) ?){1,3}/u;
const LONGEST_NAME = 60;
/** "我是" goes on in many ways, so a name has to begin like one. */
const INTRODUCED_CHINESE =
  /我叫\s?([\u4e00-\u9fff]{2,4})(?![\u4e00-\u9fff])|我是\s?([王李张刘陈杨赵黄周吴徐孙胡朱高林何郭马罗梁宋郑谢韩唐冯于董萧程曹袁邓许傅沈曾彭吕苏卢蒋蔡贾丁魏薛叶阎余潘杜戴夏钟汪田任姜范方石姚谭廖邹熊金陆郝孔白崔康毛邱秦江史顾侯邵孟龙万段雷钱汤尹黎易常武乔贺赖龚文][\u4e00-\u9fff]{1,2})(?![\u4e00-\u9fff])|([\u4e00-\u9fff]{1,6})と(?:申し|言い)ます/g;

/** Those that a mail greets, signs with or introduces. */
export function namesIn(mail: string): string[] {
  const { greeted, signature } = partsOf(mail);
  const introduced = [...mail.matchAll(INTRODUCTION)].map(({ 0: said, index }) => {
    const start = index + said.length;
    return FULL_NAME.exec(mail.slice(start, start + LONGEST_NAME))?.[0] ?? "";
  });
  const chinese = [...mail.matchAll(INTRODUCED_CHINESE)].flatMap((match) => match.slice(1));
  return namesOf([greeted, signature.trim().split("\n", 1)[0], ...introduced, ...chinese].join("\n"));
}

/** The words by which the name that a mailbox shows may turn up in a text. */
export function namesOf(shown: string): string[] {
  const names = [...(shown.match(LATIN_NAME) ?? []), ...(shown.match(CHINESE_NAME) ?? [])];
  return [...new Set(names.filter((name) => !NO_NAME.test(name)))];
}
