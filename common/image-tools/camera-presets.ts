export interface CameraPreset {
  id: string;
  label: string;
  /** Degrees: to the right of the picture, and above the subject's eyes. */
  horizontalAngle: number;
  verticalAngle: number;
  zoom: 0 | 5 | 10;
}

const preset = (
  id: string,
  label: string,
  horizontalAngle: number,
  verticalAngle = 0,
  zoom: CameraPreset["zoom"] = 5,
): CameraPreset => ({ id, label, horizontalAngle, verticalAngle, zoom });

/** Camera positions that people ask for by name. */
export const CAMERA_PRESETS: CameraPreset[] = [
  preset("front", "正面", 0),
  preset("front-left", "左前 3/4", -40),
  preset("front-right", "右前 3/4", 40),
  preset("left", "左侧面", -90),
  preset("right", "右侧面", 90),
  preset("back-left", "左后 3/4", -135),
  preset("back-right", "右后 3/4", 135),
  preset("back", "背面", 180),
  preset("high", "高角度俯拍", 25, 35),
  preset("birds-eye", "鸟瞰", 0, 60, 0),
  preset("low", "低角度仰拍", 20, -25),
  preset("closeup", "侧脸特写", 35, 0, 10),
];
