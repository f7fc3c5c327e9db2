import { defineMessages } from "#language";

export const httpText = defineMessages(
  {
    attachmentNotFound: (id: string) => `附件不存在:${id}`,
    badMultipart: "不是合法的 multipart 表单",
    noFiles: "没有收到文件",
    parse: "JSON 解析失败",
    badRequest: "不是合法的 JSON-RPC 2.0 请求",
    methodNotFound: (method: string) => `方法不存在:${method}`,
    badParams: "参数不合法",
  },
  {
    attachmentNotFound: (id: string) => `Attachment not found: ${id}`,
    badMultipart: "Invalid multipart form",
    noFiles: "No files received",
    parse: "Invalid JSON",
    badRequest: "Not a valid JSON-RPC 2.0 request",
    methodNotFound: (method: string) => `Method not found: ${method}`,
    badParams: "Invalid parameters",
  },
);

/** An error answer of the routes that serve files and take uploads. */
export class Refusal extends Error {
  readonly status: number;

  constructor(status: number, error: string) {
    super(error);
    this.status = status;
  }

  answer(): Response {
    return Response.json({ error: this.message }, { status: this.status });
  }
}
