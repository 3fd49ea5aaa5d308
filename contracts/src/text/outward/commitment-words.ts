import { anyOf, inOrder } from "../any-of.ts";

// All of these read normalised text, in which Chinese commas and question marks are the plain ones.

const NOT_NEGATED = /(?!['’]t|\s(?:not|never|no longer)\b)/;

/** The user's side agrees, accepts or promises. */
export const AFFIRMATION = anyOf(
  inOrder(
    /\b(?:we|i)(?:['’]ll|\s(?:(?:also|definitely|certainly|hereby|do)\s)?(?:will|can|shall|agree|accept|guarantee|promise|commit|offer|grant|confirm))\b/,
    NOT_NEGATED,
  ),
  /\b(?:we|i)(?:['’](?:re|m|d be)|\s(?:are|am|would be))\s(?:(?:more than|very)\s)?(?:happy|glad|pleased|able|willing|ready|going|prepared)\sto\b/,
  /\b(?:we|i)(?:['’]d|\swould)\s(?:like|love)\sto\s(?:offer|give|send|gift|refund)\b/,
  /\b(?:we|i)(?:['’](?:re|m)|\s(?:are|am))\s(?:offering|giving|refunding|issuing|sending|waiving)\b/,
  /\b(?:we|i)(?:['’]ve|\shave)\s(?:just\s|already\s)?(?:issued|refunded|approved|agreed|accepted|waived|applied|credited)\b/,
  /\byou(?:['’]ll|\swill|\scan)\s(?:also\s)?(?:get|receive|have(?!\sa\slook)|keep|pay|be\s(?:refunded|reimbursed|compensated|credited|paid|our))\b/,
  /\bwill\s(?:definitely\s)?(?:arrive|ship|be\s(?:fully\s)?(?:refunded|reimbursed|credited|issued|waived|delivered|shipped|dispatched|paid|free))\b/,
  /\b(?:has|have)\sbeen\s(?:issued|refunded|approved|credited|waived|applied)\b/,
  /^(?:sure|yes|ok(?:ay)?|of\scourse|absolutely|deal|agreed)\b|\bno\sproblem\b|\bhere(?:['’]s|\sis)\s(?:an?|your)\b/,
  /^(?:happy|glad)\sto\b|\bworks\sfor\s(?:us|me)\b|\b(?:is|are)\s(?:fine|acceptable|agreed|approved|guaranteed|on\sus)\b/,
  /(?:我们|我方|我司|本店|这边|我)(?:这边)?[都也还就]?(?:可以|能够?|会|将|愿意|同意|接受|答应|承诺|保证|确保|负责|承担|提供)/,
  /(?<![不没未]|无法|不能|不会|不可以)(?:可以(?!联系|点击|查看|咨询|参考)|[给为帮][您你]|同意|答应|承诺|保证(?!金)|一定|肯定|没问题|包邮|送[您你])/,
  /[您你](?:将|会)(?:收到|获得|得到)|[将会]在|[天日时周]内(?:发|送|到|退|交)|[天日晚](?:就能?|能|会)(?:发|送|到|退|交)/,
);

/** The sentence asks, wonders, or promises only to find out. */
export const HEDGE = anyOf(
  // A question that only follows the promise ("…, is that OK?") takes nothing back.
  /^[^,]*(?:\?|[吗么][.。!]?)$/,
  /\b(?:we|i)(?:['’]ll|\s(?:will|can|need\sto|have\sto))\s(?:first\s|have\sto\s|need\sto\s)?(?:(?:double-)?check|look\sinto|review|verify|confirm(?!\s(?:that|a|your)\b)|investigate|ask|see|consider|discuss|evaluate|find\sout|get\sback|let\syou\sknow|update\syou|follow\sup|pass|forward)\b/,
  /\b(?:if|whether)\s(?:we|i)\s(?:can|will|are\sable)\b|\blet\sme\s(?:check|confirm|ask|see)\b/,
  /\bsubject\sto\s(?:\w{1,12}\s)?(?:approval|confirmation|review)\b|\bpending\s(?:approval|confirmation|review)\b/,
  /\b(?:we|i)\s(?:may|might)\b|\b(?:cannot|can['’]t)\s(?:promise|guarantee)\b|\bnot\ssure\b/,
  /(?:确认|核实|核对|查询|查证|评估|商量|请示|了解|申请)[^,。]{0,12}[后再][^,。]{0,8}(?:回复|答复|告知|告诉|联系|反馈|通知)/,
  /(?:确认|核实|核对|查询?|问|申请|争取|了解|看)一?下|[帮为替][您你](?:确认|核实|查|问|申请|争取|反馈|催)/,
  /是否|能否|能不能|可不可以|(?<!尽)可能|也许|不一定|不确定|(?:不能|无法|不敢)(?:保证|承诺)|待确认|以[^,。]{1,12}为准/,
);

/** Where a denial stops reaching: "no refunds, but we can send a new one" denies the refund alone. */
export const CLAUSE_BREAK =
  /[,;:。!?]|\b(?:but|however|if|unless|when|because|and|so)\b|(?=\b(?:we|i)\b)|但是?|不过|如果|否则|(?=我们)/i;

/** Ends the words that stand before a thing which is denied. */
export const DENIAL_BEFORE = anyOf(
  /(?:\b(?:no(?![\s-](?:questions|later|matter|hassle|worries|problem|extra|additional))|not(?!\s(?:only|satisfied|happy))|never|cannot|unable|without|neither|nor)\b|n['’]t\b).{0,40}$/,
  /\bnon-?$/,
  /(?:不(?:支持|提供|接受|予|能|可|得|要|再|会|做|设|给|含|退|保证|承诺|承担|负责|允许|同意|答应|参与|享受)|无法|没法|没有(?!问题)|谢绝|禁止|拒绝|(?<![特分区个性级类告])别).{0,10}$/,
  /[不无没未勿]$/,
);

/** Begins the words that stand after a thing which is denied. */
export const DENIAL_AFTER = anyOf(
  /^.{0,24}\b(?:(?:is|are|will|can)(?:\snot|n['’]t|not|\snever|\sno\slonger)\s(?:be\s)?(?:available|offered|possible|accepted|provided|given|issued|allowed|supported|included|guaranteed|an\soption)|not\s(?:available|offered|accepted)|unavailable)\b/,
  /^.{0,8}(?:不(?:支持|提供|接受|予|受理|行|可以|了)|无法(?:办理|提供)|已(?:取消|结束))/,
);
