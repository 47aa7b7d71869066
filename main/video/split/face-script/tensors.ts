// The part of the tensor library that the detector uses; the build puts it in place of the whole.
import "@tensorflow/tfjs-core/dist/public/chained_ops/register_all_chained_ops";

export * from "@tensorflow/tfjs-core";
