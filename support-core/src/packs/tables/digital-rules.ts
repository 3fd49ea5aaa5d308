import type { RuleRow } from "./rows.ts";

// Where nothing differs from goods, the row takes the text from there.

export const DIGITAL_RULE_ROWS: readonly RuleRow[] = [
  { id: "email.answer_first", set: "email_agent", same_as: "goods" },
  { id: "email.language", set: "email_agent", same_as: "goods" },
  {
    id: "email.facts",
    set: "email_agent",
    text: "【事实】功能、套餐、价格、额度和系统要求只写 `knowledge` 里有的，数字照抄。那里没有，就写正在确认。不说某个功能「很快会上线」。",
  },
  {
    id: "email.steps",
    set: "email_agent",
    text: "【步骤】操作步骤照 `knowledge` 写，一步一行，按钮和菜单用界面上的原名。先问清他用的系统和版本，再给只适合某一种的步骤。",
  },
  {
    id: "email.orders",
    set: "email_agent",
    text: "【账户】只有 `order_context` 的 `lookup_status` 是 matched，才能说他的订阅、扣款和用量。是 needs_verification，就请客户用注册的邮箱写信来。其他情况不写任何账户信息。",
  },
  { id: "email.amounts", set: "email_agent", same_as: "goods" },
  {
    id: "email.promises",
    set: "email_agent",
    text: "【承诺】退款、补偿、送额度、延期、折扣和修好的日期，只有 `confirmed_boundaries` 写明或同事在这件事里答应过的才能说。其余写「我们确认后回复你」。退款没批之前，不说已经退了。",
  },
  { id: "email.boundaries", set: "email_agent", same_as: "goods" },
  {
    id: "email.security",
    set: "email_agent",
    text: "【账号安全】怀疑账号被盗或数据泄露：请他马上改密码、退出其他设备，马上交给人。不在信里确认泄露了什么，也不凭一封信改绑邮箱、关掉两步验证。",
  },
  {
    id: "email.data_rights",
    set: "email_agent",
    text: "【个人数据】要删除或导出个人数据的，告诉他收到了，交给人。不说已经删了，也不劝他留下。",
  },
  {
    id: "email.attachments",
    set: "email_agent",
    text: "【附件】客户附的截图和日志，只说 `attachment_context` 里读到的内容。看不清的，请他把报错的文字贴过来。",
  },
  { id: "email.ask_once", set: "email_agent", same_as: "goods" },
  { id: "email.privacy", set: "email_agent", same_as: "goods" },
  { id: "email.inside", set: "email_agent", same_as: "goods" },
  { id: "email.length", set: "email_agent", same_as: "goods" },
  { id: "rewrite.scope", set: "email_rewrite", same_as: "goods" },
  { id: "rewrite.not_a_quote", set: "email_rewrite", same_as: "goods" },
  { id: "rewrite.language", set: "email_rewrite", same_as: "goods" },
  { id: "rewrite.promises", set: "email_rewrite", same_as: "goods" },
  { id: "rewrite.conflict", set: "email_rewrite", same_as: "goods" },
  { id: "chat.short", set: "chat", text: "【短】一次说一件事，一到三句。步骤多就先给第一步，等他做完再给下一步。" },
  {
    id: "chat.facts",
    set: "chat",
    text: "【事实】功能、套餐、价格和额度只说 `knowledge` 里有的，数字照抄。没有就说去确认，不猜。",
  },
  {
    id: "chat.orders",
    set: "chat",
    text: "【账户】聊天里报的邮箱不算验证过。`order_context` 的 `lookup_status` 不是 matched，就一句账户内容都不说，只问一个能查下去的问题。",
  },
  {
    id: "chat.promises",
    set: "chat",
    text: "【承诺】不答应退款、补偿、送额度、折扣和修好的日期。客户要这些，就说马上请同事来处理。",
  },
  {
    id: "chat.security",
    set: "chat",
    text: "【账号安全】怀疑账号被盗：请他马上改密码、退出其他设备，立刻转给人。不在聊天里改绑邮箱或重置验证。",
  },
  { id: "chat.images", set: "chat", same_as: "goods" },
  { id: "chat.privacy", set: "chat", same_as: "goods" },
  { id: "chat.human", set: "chat", same_as: "goods" },
  { id: "chat.inside", set: "chat", same_as: "goods" },
  { id: "chat.boundary", set: "chat_boundary", same_as: "goods" },
  {
    id: "triage_scope.include",
    set: "triage_scope",
    text: "用户或想买的人写来的信：登录、激活、下载、报错和怎么用；套餐、价格、试用和发票；扣款、续费、取消订阅和退款；账号被盗、删除数据、服务中断；投诉、拒付和法律威胁。",
  },
  {
    id: "triage_scope.exclude",
    set: "triage_scope",
    text: "系统告警、服务商通知、账单和验证码；推销、外链、投资和求职；合作、媒体采访和渠道代理；退信、自动回复和订阅邮件。",
  },
];
