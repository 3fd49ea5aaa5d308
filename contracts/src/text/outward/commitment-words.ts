import { anyOf, inOrder } from "../any-of.ts";

// All of these read normalised text, in which Chinese commas and question marks are the plain ones.

const NOT_NEGATED = /(?!['’]t|\s(?:not(?!\sonly)|never|no longer)\b)/;

/** The user's side agrees, accepts or promises. */
export const AFFIRMATION = anyOf(
  inOrder(
    /\b(?:we|i|our\s(?:\w{1,12}\s)?team)(?:['’]ll|\s(?:(?:also|definitely|certainly|hereby|do)\s)?(?:will|can|could|shall|agree|accept|guarantee|promise|commit|offer|grant|confirm))\b/,
    NOT_NEGATED,
  ),
  /\b(?:we|i)(?:['’](?:re|m|d be)|\s(?:are|am|would be))\s(?:(?:more than|very)\s)?(?:happy|glad|pleased|able|willing|ready|going|prepared)\sto\b/,
  /\b(?:we|i)(?:['’]d|\swould)\s(?:(?:like|love)\sto\s)?(?:offer|give|send|gift|refund|pay)\b/,
  /\b(?:we|i)(?:['’](?:re|m)|\s(?:are|am))\s(?:offering|giving|refunding|issuing|sending|waiving)\b/,
  /\b(?:we|i)(?:['’]ve|\shave)?\s(?:just\s|already\s|(?:gone|went)\sahead\sand\s)?(?:issued|refund(?:ed)?|processed|approved|agreed|accepted|waived|applied|credited)\b/,
  /\blet\sme\s(?:refund|issue|offer|give|send|waive)\b|\bconsider\sit\s\w{1,12}ed\b|\buse\s(?:the\s)?code\b|\bwe\swon['’]t\scharge\b/,
  /\byou(?:['’]re|\sare)\s(?:eligible\sfor|entitled\sto)\b|\bis\son\s(?:its|the)\sway\b|\b(?:order|package|parcel|it)\s(?:ships|arrives)\b/,
  /\byou(?:['’]ll|\swill|\scan)\s(?:also\s)?(?:get|receive|have(?!\sa\slook)|keep|pay|be\s(?:refunded|reimbursed|compensated|credited|paid|our))\b/,
  /(?:\bwill|['’]ll)\s(?:definitely\s)?(?:arrive|ship|be\s(?:fully\s)?(?:there|with\syou|refunded|returned|reimbursed|credited|issued|waived|delivered|shipped|dispatched|paid|free))\b/,
  /\b(?:has|have)\sbeen\s(?:issued|refunded|approved|credited|waived|applied)\b/,
  /^(?:sure|yes|ok(?:ay)?|of\scourse|absolutely|deal|agreed)\b|\bno\sproblem\b|\bhere(?:['’]s|\sis)\s(?:an?|your)\b(?!\s(?:link|copy|summary))/,
  /^(?:happy|glad)\sto\b|\bworks\sfor\s(?:us|me)\b|\b(?:is|are)\s(?:fine|acceptable|agreed|approved|guaranteed|free\sfor\syou|on\sus)\b/,
  /(?:我们|我方|我司|本店|这边|我)(?:这边)?[都也还就]?(?:可以|能够?|会|将|愿意|同意|接受|答应|承诺|保证|确保|负责|承担|提供)/,
  /(?<![不没未]|无法|不能|不会|不可以)(?:可以(?!联系|点击|查看|咨询|参考|的话)|[给为帮][您你]|同意|答应|承诺|保证(?!金)|(?:一定|肯定)(?!是)|没问题|包邮|[送退赔][您你])/,
  /[您你](?:将|会)(?:收到|获得|得到)|[将会]在|[天日时周]内(?:发|送|到|退|交)|[天日晚](?:就能?|能|会)(?:发|送|到|退|交)/,
  /直接(?:补发|退|换)|我们(?:全额退|[今明后]天|不收)|(?:运费|邮费)由?(?:算|我们|我方|我司|本店)/,
);

/** Leaves the whole sentence open, wherever it stands. */
export const RESERVATION = anyOf(
  /\bsubject\sto\s(?:\w{1,12}\s)?(?:approval|confirmation|review)\b|\bpending\s(?:approval|confirmation|review)\b/,
  /\b(?:cannot|can['’]t)\s(?:promise|guarantee)\b|\b(?:need|have)\sto\s(?:confirm|check)\s(?:this|that|it)\b|\b(?:check|confirm)\s(?:\w{1,8}\s)?first\b/,
  /(?:确认|核实|核对|查询|查证|评估|商量|请示|了解|申请)[^,。]{0,12}[后再][^,。]{0,8}(?:回复|答复|告知|告诉|联系|反馈|通知)/,
  /(?:不能|无法|不敢)(?:保证|承诺)|待确认|以[^,。]{1,12}为准/,
);

/** Where a sentence goes on to say something else: at a new subject, or at a comma in Chinese. */
export const STATEMENT_BREAK = /(?:,|\b(?:and|but|so|then))(?=\s(?:we|i|let\sme)\b)|,(?=\s?\p{Script=Han})/iu;

/** The statement asks, wonders, repeats the other side's wish, or promises only to find out. */
export const HEDGE = anyOf(
  // A question that only follows the promise ("…, is that OK?") takes nothing back.
  /^[^,]*(?:\?|[吗么][.。!]?)$/,
  inOrder(
    /(?:\b(?:we|i|team)(?:['’]ll|\s(?:will|can|could|need\sto|have\sto))|\b(?:happy|glad|going)\sto|\blet\sme)\s(?:first\s|only\s|have\sto\s|need\sto\s)?/,
    /(?:(?:double-)?check|look\sinto|review|verify|confirm(?!\s(?:that|a|your)\b)|investigate|ask|see|consider|discuss|evaluate|find\sout|get\sback|let\syou\sknow|update\syou|keep\syou|be\sin\stouch|look\sat|follow\sup|pass|forward|need(?!\sto)|understand|imagine|answer|explain)\b/,
    /(?!.{0,40}\b(?:and|then)\s(?:refund|issue|waive|credit|reship|replace|give|offer)\b)/,
  ),
  /\b(?:if|whether)\s(?:we|i)\s(?:can|could|will|are\sable)\b|\b(?:we|i)\s(?:may|might)\b|\bnot\ssure\b/,
  /(?:确认|核实|核对|查询?|问|申请|争取|了解|看)一?下|(?:[帮为替][您你]|会|尽快)(?:确认|核实|查|问|争取|反馈|催)(?![^,。]{0,8}[并后][^,。]{0,4}[退赔补])|[帮为替][您你]申请(?![了到好])/,
  /是否|能否|能不能|可不可以|(?<!尽)可能|也许|不一定|不确定|^\s?[您你](?:希望|要求|提到|想|问)/,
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

/** Ends the words before a later item of a denied list: "no refunds, discounts or samples". */
export const DENIED_LIST =
  /(?:\b(?:no(?!\s(?:problem|worries))|not)|n['’]t)(?:,?\s\w{1,16}){1,6}(?:,|,?\s(?:and|or))\s$/i;
export const LIST_GOES_ON = /^(?:[,.]|\s(?:and|or)\b|$)/i;

/** Begins the words that stand after a thing which is denied. */
export const DENIAL_AFTER = anyOf(
  /^.{0,24}\b(?:(?:is|are|will|can)(?:\snot|n['’]t|not|\snever|\sno\slonger)\s(?:be\s)?(?:available|offered|possible|accepted|provided|given|issued|allowed|supported|included|guaranteed|an\soption)|not\s(?:available|offered|accepted)|unavailable)\b/,
  /^.{0,8}(?:不(?:支持|提供|接受|予|受理|行|可以|了)|无法(?:办理|提供)|已(?:取消|结束))/,
);
