import { defineMessages } from "#language";

/** What outside tools, and the user who connects them, are told. */
export const externalMessages = defineMessages(
  {
    unauthorized: "此连接已失效。请在 Kestrilon 中重新授权。",
    paused: "请在 Kestrilon 中打开已授权的资料库后重试。",
    invalidated: "资料库已变更，请在 Kestrilon 中重新授权。",
    changed: "当前资料库已变更，请刷新后重试。",
    unavailable: "外部连接暂不可用，请在 Kestrilon 中打开资料库后重试。",
    duplicate: "此客户端已连接到当前资料库，可在 Kestrilon 中调整权限。",
    invalidRequest: "无法验证外部连接请求。",
    notAllowed: "请在 Kestrilon 中为此连接开启相应权限。",
    permissionsChanged: "连接权限已变更，请重试。",
    busy: "资料库正忙，请稍后重试。",
    failed: "Kestrilon 暂时无法完成此操作。",

    external_cli_missing: "找不到客户端，请安装后重试。",
    external_config_permission:
      "无法写入客户端配置。请允许系统访问，或检查配置文件的写入权限后重试。",
    external_config_conflict:
      "此配置名称已被占用，或配置在安装期间已变更。请检查客户端配置后重试。",
    external_install_failed: "安装配置失败。请检查客户端是否可以正常启动后重试。",

    target: "此连接无法编辑这条记忆。",
    fields: "请提供要修改的字段。节点支持名称和描述，事件支持标题和正文。",
    conflict: "这条记忆已经更新，请重新读取后再编辑。",
    audit: (client: string) => `由 ${client} 通过授权连接编辑`,
  },
  {
    unauthorized: "This connection is no longer valid. Authorize it again in Kestrilon.",
    paused: "Open the authorized library in Kestrilon and try again.",
    invalidated: "The library has changed. Authorize the connection again in Kestrilon.",
    changed: "The active library changed. Refresh and try again.",
    unavailable: "External connections are unavailable. Open a library in Kestrilon and try again.",
    duplicate:
      "This client already has a connection to this library. Manage its permissions in Kestrilon.",
    invalidRequest: "The external connection request could not be verified.",
    notAllowed: "Enable the required permission for this connection in Kestrilon.",
    permissionsChanged: "The connection permissions changed. Try again.",
    busy: "The library is busy. Try again shortly.",
    failed: "Kestrilon could not complete this operation.",

    external_cli_missing: "The client was not found. Install it and try again.",
    external_config_permission:
      "The client configuration could not be written. Allow system access or check write permissions, then try again.",
    external_config_conflict:
      "The configuration name is in use or the configuration changed during setup. Check the client configuration and try again.",
    external_install_failed:
      "Setup failed. Check that the client can start normally and try again.",

    target: "This connection cannot edit the selected memory.",
    fields:
      "Specify fields to edit. Nodes support name and description. Events support title and body.",
    conflict: "This memory has changed. Read the latest version before editing.",
    audit: (client) => `Edited by ${client} through an authorized connection`,
  },
);
