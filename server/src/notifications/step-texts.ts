/** What an agent is told of a step in the person's browser that waited for a card, by how the waiting ended. */
export function zudReasonOf(end: string, waitMs: number): string {
  switch (end) {
    case "denied":
      return "用户看了卡，点了「不允许」，这一步没做。别换个写法再试同一步；这一步要是任务必须的，告诉用户需要他同意，其余不碰本机的部分接着做。";
    case "timeout": {
      const minutes = Math.max(1, Math.round(waitMs / 60_000));
      return `卡发给用户了，等了 ${minutes} 分钟没人点头，这一步没做（卡已作废）。跟用户说一声；他回来想做的话，让你再来一次，会重新出一张卡。`;
    }
    case "withdrawn":
      return "这张卡被撤回或过期了，用户没有点头，这一步没做。跟用户说一声；他想做的话，让你再来一次，会重新出一张卡。";
    case "run_ended":
      return "这次运行已经收尾，这一步没做。";
    default:
      return "";
  }
}
