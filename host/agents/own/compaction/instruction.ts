import { SUMMARY_CLOSE_TAG, SUMMARY_OPEN_TAG } from "../context/rendering.ts";

const INSTRUCTION = `现在你是上面这段对话的压缩引擎。请把它浓缩成一份结构化的检查点,让另一个模型只凭它就能毫无损失地接着做下去。

严格按下面的 Markdown 结构输出:每一节都要有,顺序不变,没有内容的写「(无)」;用简短的要点,不写成段的文字。

## 目标
- 用户最初的目标和后来的变化;措辞要紧的地方引用用户原话

## 约束与偏好
- 用户说过的限制、偏好和禁止的事

## 进度
### 已完成
- [x] 已经做完或改过的事
### 进行中
- [ ] 手头正在做的事
### 受阻
- 卡住的事和原因

## 关键决策
- **决策**:一句话说明理由

## 下一步
1. 按顺序列出接下来要做的事

## 关键上下文
- 继续下去所需的数据、例子、引文、报错原文和还没解决的问题

## 读过 / 改过的文件
- 路径:读过还是改过,改了什么

规则:
- 用中文写;路径、命令、报错、标识符、数字和函数签名保持原样。
- 用户的纠正和明确的指示要如实记下。
- 不要提到压缩这件事,不要调用工具,不要回答对话里的问题,只输出检查点正文。
- 对话里如果已经有以 ${SUMMARY_OPEN_TAG} 开头的一块,那是上一份检查点:不要照抄,保留仍然成立的,去掉过时的,和新的信息合成一份。`;

const SPLIT_TURN_RULE =
  "- 上面的对话停在进行中的一轮的中间,这一轮后面的消息会原样保留;检查点必须写明用户在这一轮的请求,以及已经做到哪一步。";

/** What the model is asked in order to summarise; `splitTurn` when the cut falls inside a turn. */
export const compactionInstruction = (splitTurn: boolean): string =>
  splitTurn ? `${INSTRUCTION}\n${SPLIT_TURN_RULE}` : INSTRUCTION;

/** The body of the model's answer: some models repeat the tags of the earlier checkpoint. */
export function extractSummary(text: string): string {
  const open = text.indexOf(SUMMARY_OPEN_TAG);
  const close = text.lastIndexOf(SUMMARY_CLOSE_TAG);
  const isFramed = open >= 0 && close > open;
  return (isFramed ? text.slice(open + SUMMARY_OPEN_TAG.length, close) : text).trim();
}
