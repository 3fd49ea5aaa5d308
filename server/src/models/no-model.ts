/** For a run or a turn that can't start. Apart from the rest, so that importing it loads no model code. */
export const NO_MODEL_MESSAGE =
  "还没有接入模型。请品牌的所有者在模型设置里添加一个来源（PUT /v1/models/providers/:id），或者设置环境变量 QUORVANE_API_KEY 后重启。";
