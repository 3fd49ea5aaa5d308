/** Stands in every prompt whose answer `parseChatAnswer` reads. */
export const CHAT_ANSWER_CITE_INSTRUCTION = [
  "只用「材料」里写着的内容回答。每句话后面用方括号标出处，例如 [K1]；用了几条就写 [K1,K2]。",
  "材料里没有答案就直说要跟同事确认，不要猜，也不要改动材料里的数字。",
  "最后另起一行写「把握：<0 到 100 的数字>」，说明这条回答有多大把握不用人看。",
].join("\n");
