import { anyOf } from "@plenvaro/contracts/text";

/** The person asks for something to look at and approve. */
export const CARD_ASK_POSITIVE: readonly RegExp[] = [
  /出(?:一?[张个])?(?:审批)?卡|走审批|提交?审批|送审|待审/g,
  /[给让等]我先?(?:看|审|过目|确认|批|检查|过一)|我(?:先|来|要|再|想|得){1,2}(?:看|审|确认|批|检查|过)/g,
  /先(?:起草|写个?草稿|拟)|只(?:要|写|出)?(?:起草|草稿)|草稿就[行好]|存(?:成|为|个)?草稿/g,
  /\b(?:make|create|raise|put (?:it|this) on|give me) an? (?:approval )?card\b|\bfor (?:my )?(?:approval|review)\b/gi,
  /\b(?:show|ask) me\b|\blet me (?:see|check|review|read|look|approve)\b|\brun (?:it|this) (?:by|past) me\b/gi,
  /\bi(?: want to| need to| will|['’]ll|['’]d like to) (?:see|check|review|read|look|approve)\b/gi,
  /\b(?:just|only) (?:a )?draft\b|\bdraft only\b|\bas a draft\b/gi,
];

/** How far before such words a negation is looked for. */
export const NO_CARD_REACH = 6;
export const NO_CARD_BEFORE = anyOf(/(?:不用|不要|不必|无需|别|不需要)(?:再|先)?$/, /(?:n['’]t|not) $/);

/** How an offer becomes the order that a yes makes of it: "要我直接发吗？" is "直接发". */
export const OFFER_OPENING = anyOf(
  /^(?:那|你|您|请问|现在){0,2}(?:要不要|是否|需要|要)我?/,
  /^(?:shall i|should i|can i|may i|(?:do you )?want me to|would you like me to|ok(?:ay)? to) /,
);
export const OFFER_ENDING = /(?:[，, ]?(?:可以|好|行)?[吗么])?[?？]?$/;
export const ALTERNATIVE = /还是|或者|\bor\b/i;
