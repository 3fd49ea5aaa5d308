// Negations are no stop words: with them a sentence says the opposite.

/** English words that say nothing about what a text is about. */
export const EN_STOP: ReadonlySet<string> = new Set(
  `an the and or but if so as at by for from in into of off on onto out over to up with about than then there here
  is are was were be been being am do does did done have has had having can could will would shall should may might must
  it its it's this that these those he she they them their his her we us our you your yours me my mine i'm i'd i'll i've
  we're we'll we've you're you'll you've what which who whom whose when where why how please hi hello hey dear thanks thank
  just also too very really some any all more most much many get got like want need know let tell`.split(/\s+/),
);

/** Pairs of Chinese characters of the same kind. */
export const ZH_STOP: ReadonlySet<string> = new Set(
  `我们 你们 他们 咱们 您好 你好 请问 谢谢 怎么 什么 哪里 哪个 多少 是否 能否 可以 一下 一个 这个 那个 这些 那些 这边 那边 就是
  还是 或者 以及 如果 但是 因为 所以 然后 已经 现在 目前 的话 我的 你的 您的 是的 有没 想问 问下 麻烦 知道 告诉 了吗 的吗`.split(
    /\s+/,
  ),
);
