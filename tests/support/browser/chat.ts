import type { BrowserContext, Page } from "playwright-core";
import { inject, onTestFinished } from "vitest";
import { type ModelServer, startModelServer } from "../models/server";
import { button, createWork, expectToast, field, radio } from "./author";

export const promptField = (page: Page) => field(page, "智能体消息");
export const messageList = (page: Page) => page.getByTestId("conversation-messages");
export const distanceFromEnd = (page: Page) =>
  messageList(page).evaluate((list) => list.scrollHeight - list.clientHeight - list.scrollTop);

/** From an empty app to the chat page of the work "雨夜来客", with a model that the test scripts. */
export async function startChat(
  device: BrowserContext,
  type: "短篇" | "剧本" | "长篇" = "短篇",
  modelId = "a",
): Promise<{ readonly page: Page; readonly server: ModelServer }> {
  const server = await startModelServer({});
  onTestFinished(server.close);
  const page = await device.newPage();
  await addModel(page, "主力", server.baseUrl, inject("app"), modelId);
  await createWork(page, type, "雨夜来客");
  return { page, server };
}

/** Adds a model in the settings, then loads the app anew. */
export async function addModel(
  page: Page,
  label: string,
  baseUrl: string,
  app = inject("app"),
  modelId = "a",
): Promise<void> {
  await page.goto(`${app}/settings/model`);
  await button(page, "新增").click();
  await button(page, "选择 Provider").click();
  await radio(page, "DeepSeek").click();
  await field(page, "模型名称").fill(label);
  await field(page, "API 地址").fill(baseUrl);
  await field(page, "API Key").fill("sk-test");
  await field(page, "模型 ID").fill(modelId);
  await button(page, "应用到配置").click();
  await expectToast(page, "成功：模型配置已安全保存。");
  await page.goto(app);
}

/** Returns once the prompt is in the list; its run may still be going. */
export async function sendPrompt(page: Page, prompt: string): Promise<void> {
  await promptField(page).fill(prompt);
  await button(page, "发送消息").click();
  await messageList(page).getByText(prompt, { exact: true }).last().waitFor();
}

export const waitForRunEnd = (page: Page) => button(page, "发送消息").waitFor();

export async function chooseApprovalMode(page: Page, mode: "请求批准" | "替我审批"): Promise<void> {
  await button(page, /^选择正文修改权限/).click();
  await radio(page, new RegExp(`^${mode}`)).click();
}
