import { anyOf } from "../any-of.ts";

export interface ClaimGroup {
  id: string;
  label: string;
  /** Finds the claim in a sentence. */
  claim: RegExp;
  /** Finds support for it in the evidence. */
  evidence: RegExp;
  /** A person must look at it, whatever the evidence says. */
  always_review: boolean;
}

/** What a product may be said to do only with a source. */
export const CLAIM_GROUPS: readonly ClaimGroup[] = [
  {
    id: "medical",
    label: "医疗功效",
    claim: anyOf(
      /\b(?:cures?|treats?|heals?|prevents?|relieves?)\s(?:\w{1,12}\s){0,2}(?:acne|eczema|pain|anxiety|insomnia|cancer|diabetes|diseases?|infections?|arthritis|inflammation|depression)\b/,
      /治疗|治愈|根治|消炎|止痛|抗癌|降血[压糖脂]|(?:缓解|改善|预防)[^,。]{0,4}(?:疼痛|失眠|焦虑|疾病|近视)/,
    ),
    evidence: /clinical|临床/i,
    always_review: true,
  },
  {
    id: "weight_loss",
    label: "减肥瘦身",
    claim: /\b(?:lose\sweight|weight\sloss|burns?\sfat|fat[\s-]burning)\b|减肥|瘦身|燃脂/i,
    evidence: /clinical|临床/i,
    always_review: true,
  },
  {
    id: "skin",
    label: "护肤功效",
    claim:
      /\b(?:anti-?aging|whitening|(?:reduces?|removes?|erases?)\s(?:wrinkles|fine\slines|dark\sspots))\b|美白|祛斑|祛痘|抗皱|抗衰|淡化细纹/i,
    evidence: /anti-?aging|whitening|wrinkle|fine\sline|dark\sspot|美白|祛斑|祛痘|抗皱|抗衰|细纹/i,
    always_review: false,
  },
  {
    id: "antibacterial",
    label: "抗菌除菌",
    claim: /\b(?:anti-?(?:bacterial|microbial)|kills?\s.{0,16}(?:germs|bacteria|viruses))\b|抗菌|抑菌|杀菌|除菌|除螨/i,
    evidence: /bacteria|microbial|germs|抗菌|抑菌|杀菌|除菌|除螨/i,
    always_review: false,
  },
  {
    id: "waterproof",
    label: "防水",
    claim: /\bwater-?proof\b|\bwater[\s-]resistant\b|防水/i,
    evidence: /(?<!not\s)\bwater[\s-]?(?:proof|resistan)|\bip[x\d][4-9]\b|(?<!不)防水/i,
    always_review: false,
  },
  {
    id: "safety",
    label: "安全无害",
    claim:
      /\b(?:non-?toxic|hypoallergenic|bpa[\s-]free|food[\s-]grade|no\sside\seffects|safe\sfor\s(?:babies|kids|children|pets))\b|无毒|无副作用|不致敏|食品级|孕妇可用/i,
    evidence: /non-?toxic|hypoallergenic|\bbpa\b|food[\s-]grade|safety\stest|无毒|致敏|食品级|安全(?:检测|测试)/i,
    always_review: false,
  },
  {
    id: "certified",
    label: "认证与验证",
    claim:
      /\b(?:(?:clinically|scientifically|dermatologist|lab)[\s-](?:proven|tested)|(?:fda|ce|ul|fcc)[\s-](?:approved|certified|cleared|listed))\b|临床(?:验证|证明)|权威认证|通过了?[^,。]{0,8}认证/i,
    evidence: /clinical|certif|test\sreport|\b(?:fda|ce|ul|fcc)\b|临床|认证|检测报告/i,
    always_review: false,
  },
  {
    id: "eco",
    label: "环保",
    claim: /\b(?:biodegradable|compostable|carbon[\s-]neutral|eco-?friendly)\b|可降解|碳中和|环保材[料质]/i,
    evidence: /biodegrad|compost|carbon|recycled|降解|碳中和|再生|环保/i,
    always_review: false,
  },
];
