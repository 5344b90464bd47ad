import "./platform/polyfills";
import "expo-router/entry";
