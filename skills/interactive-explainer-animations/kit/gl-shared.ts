export { glCamera, glLayer } from "./shaders/layer";
export { burst, settle } from "./shaders/motion";
export { GLSL_ISO, GLSL_TURN, glslPose } from "./shaders/preludes";
export { smooth } from "./turning/levels";
