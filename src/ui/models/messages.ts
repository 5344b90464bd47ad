/** For a model action that was refused because a run or another change is going on. */
export const MODELS_BUSY_MESSAGE = "模型配置正在使用或保存，请稍后重试。";
