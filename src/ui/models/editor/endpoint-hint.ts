import { classifyModelEndpoint, isLanModelEndpoint } from "@/domain/models/endpoint";

/** What an author should know about an address before a key is sent there. */
export function endpointHint(baseUrl: string): string | null {
  const endpointClass = classifyModelEndpoint(baseUrl);
  if (endpointClass === "loopback") {
    return "真机上的 localhost/127.0.0.1 指向手机自身；请使用手机可访问的地址。";
  }
  if (endpointClass !== "cleartext") return null;
  return isLanModelEndpoint(baseUrl)
    ? "可以连接局域网 HTTP，密钥会明文传输。iOS 首次连接请允许本地网络。"
    : "这不是局域网地址。公网请使用 HTTPS；内网请填写 IP、主机名或 .local。";
}
